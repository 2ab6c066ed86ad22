import { rmSync } from 'node:fs'
import { createAppCore } from '@quorl/app-core/api'
import { decodePairMessage } from '@quorl/app-core/domains/identity/pair'
import type { PhoneAccount, ServiceNetwork } from '@quorl/dev-network'
import { onTestFinished } from 'vitest'
import { sealEndorsement } from '../../dev-network/src/phone/endorsement.ts'
import { readOffer } from '../../dev-network/src/phone/offer.ts'
import type { SettingsAuthorization } from '../../src/main/account/devices/settings-authorization.ts'
import { createPairLogin, type PairLogin } from '../../src/main/features/login/index.ts'
import { createMachine, type Machine } from './machine.ts'
import { type DesktopPorts, openWindowless } from './windowless.ts'

/** How often a phone repeats its answer, which the program may not be listening for yet. */
export const REPEAT_MS = 50

export type Program = Awaited<ReturnType<typeof startProgram>>

/**
 * The shipped program without a window, until the test ends. It signs in with `enroll`, or by the
 * code with `signIn`. Where it has to die, or start again, the test makes its machine:
 *
 *     const { life, death } = mortal(3)
 *     const machine = createMachine({ life })
 *     void startProgram(net, machine).then((program) => program.enroll(phone))
 *     await death
 *     await machine.kill()
 *     const again = await startProgram(net, createMachine({ disk: machine.disk }))
 */
export async function startProgram(
  net: ServiceNetwork,
  machine: Omit<Machine, 'kill'> = createMachine(),
  desktop: Partial<DesktopPorts> = {},
) {
  const { disk, ports, killed } = machine
  onTestFinished(() => {
    for (const folder of [disk.databases, disk.avatars, disk.media]) {
      rmSync(folder, { recursive: true, force: true })
    }
  })
  const program = await openWindowless({ services: net.services, ...desktop, ...ports })
  const { login, identity, owner } = program
  const { session } = owner
  /** The process has one core environment: programs that stay need one when its owner goes. */
  const standIn = createAppCore({ ...login, log: { trace() {} }, serverTimeNow: Date.now })
  onTestFinished(standIn.stop)
  let stopping: Promise<void> | undefined

  async function close(): Promise<void> {
    standIn.start()
    await program.close()
  }

  const fromSettings = () => login.settingsAuthorization(identity, session())

  async function signIn(phone: PhoneAccount, page?: PairLogin): Promise<void> {
    let code: string | undefined
    const scanning = setInterval(() => code && net.phone.endorse(phone, code), REPEAT_MS)
    const scan = (shown: string) => {
      code = shown
    }
    await program.signIn(scan, page).finally(() => clearInterval(scanning))
  }

  function stop(): Promise<void> {
    // A killed one has timers left to stop.
    stopping ??= Promise.race([close(), killed]).finally(machine.end)
    return stopping
  }
  onTestFinished(stop)

  return {
    ...program,
    disk,
    session,
    account: () => session().account,
    savedAccounts: () => login.accounts.listAccounts().map(({ did }) => did),
    stop,

    /** Whatever `scan` does with the code of the welcome page. */
    signInByCode: program.signIn,

    /** The account's phone scans it. */
    signIn: (phone: PhoneAccount) => signIn(phone),

    /** The phone scans the code in the settings of the account that is signed in. */
    async add(phone: PhoneAccount): Promise<void> {
      const page = createPairLogin(login.pairing(identity, fromSettings()))
      await signIn(phone, page).finally(page.dispose)
    },

    /** To an account that is saved. */
    async switchTo({ did }: PhoneAccount): Promise<void> {
      const { switchIdentity } = login.accounts
      await identity.transition({
        select: async () => ((await switchIdentity(did)) === 'ok' ? did : null),
      })
    },

    /** The steps of `signIn` or `add` without the relay: quicker, and a failure keeps its own code. */
    async enroll(phone: PhoneAccount, settings?: SettingsAuthorization): Promise<void> {
      const from = settings ?? (session().account === null ? undefined : fromSettings())
      const pairing = login.pairing(identity, from)
      const { signal } = new AbortController()
      const { offer, qr, secret } = pairing.create()
      try {
        const grant = decodePairMessage(sealEndorsement(phone, readOffer(qr, pairing.now())))
        if (!grant) throw new Error('the answer of the phone is no grant')
        await pairing.activate(await pairing.accept(offer, grant, secret, signal), signal)
      } finally {
        pairing.finishEnrollment?.(signal)
      }
    },
  }
}
