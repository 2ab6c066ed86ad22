/*
 * Runs the program headless against a service network and checks that an account's nickname,
 * picture and usernames reach the service, survive a restart and stay with their account. The
 * tests share one network, so they make new accounts through `signedIn` and narrow their faults by
 * path. What the program shows is read from `profile`, what others see from the state of the
 * network. Nicknames and pictures are sent in the background, so the tests poll for them with
 * `eventually`.
 */
import { type PhoneAccount, type ServiceNetwork, startServiceNetwork } from '@quorl/dev-network'
import { beforeAll, expect, it, vi } from 'vitest'
import { DEADLINE } from '../../../../test/headless/desk.ts'
import { createMachine } from '../../../../test/headless/machine.ts'
import { type Program, startProgram } from '../../../../test/headless/program.ts'
import { type ConversationDisplay, requireData } from '../data/index.ts'

const PUT = '/v1/profile/put'
const eventually = (check: () => void) => vi.waitFor(check, DEADLINE)

let net: ServiceNetwork
// Vitest runs the returned `close` once the tests are over.
beforeAll(async () => {
  net = await startServiceNetwork()
  return net.close
})

/** What others see. */
function published({ did }: PhoneAccount) {
  const { nickname, avatarUrl } = net.state.accounts.get(did)?.profile ?? {}
  const names = [...net.state.names.values()].filter((entry) => entry.did === did)
  return { nickname, avatarUrl, usernames: names.map(({ name }) => name) }
}

/**
 * Asks for the core and the session at call time. After a switch it has to be called again, as
 * data fetched before belongs to the former account.
 */
const accountData = ({ findData, core, session }: Program) =>
  requireData(findData, core(), session())

const profileOf = (program: Program) => accountData(program).myProfile

/** Alice's computer, on which Bob has signed in too. */
async function signedIn(machine = createMachine()) {
  // The order of signing in counts: Alice comes last, so the profile returned is hers.
  const [alice, bob] = [net.phone.createAccount(), net.phone.createAccount()]
  const program = await startProgram(net, machine)
  await program.enroll(bob)
  await program.enroll(alice)
  return { program, alice, bob, profile: profileOf(program) }
}

/** A disk on which profiles can be neither read nor written, until `mend` is called. */
function brokenDisk() {
  const machine = createMachine()
  const { preferences } = machine.ports.storage
  const { getString, setString } = preferences
  let isBroken = true

  // Keys with another start still work, so signing in succeeds while the profile cannot be loaded.
  // The disk is broken from the beginning, not from the first call of `break`.
  function check(key: string): void {
    if (isBroken && key.startsWith('my-profile.')) throw new Error('EIO')
  }
  preferences.getString = async (key) => {
    check(key)
    return getString(key)
  }
  preferences.setString = async (key, text) => {
    check(key)
    return setString(key, text)
  }
  return {
    machine,
    break: (): void => {
      isBroken = true
    },
    mend: (): void => {
      isBroken = false
    },
  }
}

/** A way to the name service whose answers come late: when what `hold` gives is called. */
function slowNames() {
  const { ports, ...machine } = createMachine()
  const { network } = ports
  let held: Promise<void> | undefined

  const fetch: typeof network.fetch = async (input, init) => {
    const answer = await network.fetch(input, init)
    // The service has already answered by now; merely the delivery waits. Before the first `hold`,
    // `held` is undefined and the answer passes.
    if (String(input).endsWith('/v1/resolve')) await held
    return answer
  }
  return {
    machine: { ...machine, ports: { ...ports, network: { ...network, fetch } } },
    hold(): () => void {
      const { promise, resolve } = Promise.withResolvers<void>()
      held = promise
      return resolve
    },
  }
}

it('sends a nickname after the next start that could not be sent before', async () => {
  const { program, alice, profile } = await signedIn()
  // Not a connection that breaks: the request would go out again, and arrive without the next start.
  const away = { status: 503, code: 'ERR_SERVER' }
  // Without `times` the fault stays until `lift`, so no attempt before the stop can get through.
  const fault = net.faults.on({ path: PUT, account: alice.did }, away)
  await profile.setNickname(' Ann ')
  await eventually(() => expect(fault.hits).toBeGreaterThan(0))
  await program.stop()
  expect(published(alice).nickname).toBeUndefined()
  fault.lift()

  const again = await startProgram(net, createMachine(program))
  await eventually(() => expect(profileOf(again).read().title).toBe('Ann'))
  await eventually(() => expect(published(alice).nickname).toBe('Ann'))
})

it('saves what is set while an earlier change is still on its way', async () => {
  const { alice, profile } = await signedIn()
  // Delays the first request alone, by 300 ms. Waiting for its hit makes sure that the next two
  // changes begin while it is under way.
  const late = net.faults.on({ path: PUT, account: alice.did, times: 1 }, { delay: 300 })
  await profile.setNickname('Ann')
  await eventually(() => expect(late.hits).toBe(1))
  const avatar = profile.setAvatar('builtin:animals-01')
  await profile.setNickname('Anna')
  await avatar

  const wanted = { nickname: 'Anna', avatarUrl: 'builtin:animals-01' }
  await eventually(() => expect(published(alice)).toMatchObject(wanted))
  expect(profile.profileSnapshot()).toMatchObject({ nickname: 'Anna', avatarRef: wanted.avatarUrl })
})

it('gives nothing of an account to the next one', async () => {
  const { machine, hold } = slowNames()
  const { program, alice, bob, profile } = await signedIn(machine)
  await profile.setNickname('Ann')
  await eventually(() => expect(published(alice).nickname).toBe('Ann'))

  const answer = hold()
  // The expectation is attached before the switch, so the rejection finds a handler whenever it
  // comes. The answer is held until Bob is the current account, and must then change nothing for
  // either of them.
  const refused = expect(profile.setUsername('annette')).rejects.toThrow('ERR_STALE_SESSION')
  await program.switchTo(bob)
  const next = profileOf(program)
  answer()
  await refused
  // `toEqual` passes over undefined properties, so this also demands that Bob has no nickname and
  // no picture.
  expect(published(bob)).toEqual({ usernames: [] })
  expect(published(alice)).toEqual({ nickname: 'Ann', usernames: [] })
  expect(next.read()).toMatchObject({ did: bob.did.slice(7), title: next.read().shortDid })
  expect(profile.read).toThrow('ERR_STALE_SESSION')
  await expect(profile.setNickname('Ann')).rejects.toThrow('ERR_STALE_SESSION')
  await expect(next.loadMyProfileForDid(alice.did)).rejects.toThrow('ERR_STALE_SESSION')
})

it('shows the picture that is displayed, and tells when another is', async () => {
  const { program, alice, profile } = await signedIn()
  const account = alice.did.slice(7)
  const listeners = new Set<() => void>()
  let displayed = ''
  const display: Partial<ConversationDisplay> = {
    reset() {},
    accountAvatarUrl: () => `quorl-avatar://${account}/user/${account}/${displayed}`,
    subscribe(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
  accountData(program).install({ display: display as ConversationDisplay })
  const shown: (string | undefined)[] = []
  const release = profile.subscribe(() => shown.push(profile.read().avatarUrl))
  // The loop assigns the outer `displayed`, which `accountAvatarUrl` reads when called; a variable
  // declared here would leave the address unchanged.
  for (displayed of ['builtin%3Aanimals-01', 'avatar%2F0a']) {
    for (const tell of listeners) tell()
  }
  release()
  // For a built-in picture the part from `user` on is replaced: `builtin%3Aanimals-01` becomes
  // `builtin/animals-01`. The address with `avatar%2F0a` goes through as it is.
  expect(shown).toEqual([
    `quorl-avatar://${account}/builtin/animals-01`,
    `quorl-avatar://${account}/user/${account}/avatar%2F0a`,
  ])
  // Giving up the subscription to the profile also releases the one held on the display.
  expect(listeners.size).toBe(0)
})

it('gives out two usernames one after the other', async () => {
  const { alice, profile } = await signedIn()
  // The first claim alone takes 300 ms longer, so a second one sent at the same time would
  // overtake it, and 'annabel' could be the name left.
  net.faults.on({ path: '/v1/username/claim', times: 1 }, { delay: 300 })
  const both = [profile.setUsername('annabel'), profile.setUsername('antonia')]
  expect(await Promise.all(both)).toEqual([{ ok: true }, { ok: true }])
  expect(published(alice).usernames).toEqual(['antonia'])
  expect(profile.read().title).toBe('@antonia')
})

it('changes nothing that it cannot read, until that works again', async () => {
  const disk = brokenDisk()
  const { alice, profile } = await signedIn(disk.machine)
  // The change is refused rather than written over a profile that could not be read.
  await expect(profile.setNickname('Ann')).rejects.toThrow('ERR_PROFILE_LOAD')
  expect(profile.read).toThrow('ERR_PROFILE_LOAD')
  await expect(profile.refresh()).rejects.toThrow('ERR_PROFILE_LOAD')

  disk.mend()
  await profile.refresh()
  await profile.setNickname('Ann')
  // The disk refuses 'Eve', and after a refresh 'Ann' must still stand: a failed save leaves
  // nothing behind, here or at the service.
  disk.break()
  await expect(profile.setNickname('Eve')).rejects.toThrow('ERR_PROFILE_SAVE_FAILED')
  disk.mend()
  await profile.refresh()
  expect(profile.read().title).toBe('Ann')
  await eventually(() => expect(published(alice).nickname).toBe('Ann'))
})
