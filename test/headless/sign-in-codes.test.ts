/*
 * Checks that a sign-in code shown before the connection was interrupted still works once it is
 * back. `signInAfter` starts a sign-in, takes the code as soon as it is shown, waits until the
 * relay hears the code's topic, runs the interruption, waits for the topic again and only then
 * lets the phone endorse. The two tests differ in the page that shows the code and in what
 * interrupts it.
 */
import type { ServiceNetwork } from '@quorl/dev-network'
import { expect, it } from 'vitest'
import { readOffer } from '../../dev-network/src/phone/offer.ts'
import { createPairLogin, type PairLogin } from '../../src/main/features/login/index.ts'
import { eventually, openNetwork } from './chats.ts'
import { type Program, startProgram } from './program.ts'

const settingsOf = ({ login, identity, session }: Program): PairLogin =>
  createPairLogin(login.pairing(identity, login.settingsAuthorization(identity, session())))

/** The phone scans a code only after what has come between. */
async function signInAfter(
  net: ServiceNetwork,
  program: Program,
  interrupt: () => Promise<unknown>,
  page?: PairLogin,
): Promise<void> {
  const shown = Promise.withResolvers<string>()
  const phone = net.phone.createAccount()
  const signedIn = program.signInByCode(shown.resolve, page)
  const code = await shown.promise
  const topic = `/kestro/pair/${readOffer(code, Date.now()).channelId}`
  const isHeard = () => eventually(() => expect(net.relays[0].hears(topic)).toBe(true))

  await isHeard()
  await interrupt()
  // The phone holds the code from before the interruption, so the same topic must be heard again
  // before it answers.
  await isHeard()
  net.phone.endorse(phone, code)
  await signedIn
  expect(program.account()).toBe(phone.did)
}

it('lets a phone in that scans the code of the welcome page after the relay was away', async () => {
  const net = await openNetwork()
  await signInAfter(net, await startProgram(net), net.relays[0].restart)
})

it('lets a phone in that scans the code of the settings after the account has connected again', async () => {
  const net = await openNetwork()
  const program = await startProgram(net)
  await program.enroll(net.phone.createAccount())
  await signInAfter(net, program, () => program.core().messages.reconnect(), settingsOf(program))
})
