/*
 * Enrols a desk device on a test network and checks how it registers, publishes later and comes
 * back after a sign-out. `start` is the common way in: it creates an account on the phone, lets
 * the test set faults, then enrols the desk and returns both the device and the store's record of
 * it. Tests then change one side, the desk's disk or the store's entries, and look at what the
 * device makes of it. Faults meant for the enrolment have to go through `prepare`, because
 * enrolling is over when `start` resolves.
 */
import type { ServiceNetwork } from '@quorl/dev-network'
import { describe, expect, it } from 'vitest'
import { testNetwork } from '../../../gateways/testing/network.ts'
import { install } from './testing/installation.ts'

type Started = Awaited<ReturnType<typeof start>>

/**
 * `entries` is the store's own map where the account has one, so clearing it drops the device
 * there. `entry` is undefined if the store took no publish.
 */
async function start(prepare?: (net: ServiceNetwork) => void) {
  const net = await testNetwork()
  const account = net.phone.createAccount()
  prepare?.(net)
  const desk = install(net)
  const { session, isPublished } = await desk.enroll(account)
  const entries = net.state.accounts.get(account.did)?.devices ?? new Map()
  const entry = entries.get(session.deviceId)
  return { net, account, desk, session, isPublished, entries, entry }
}

/**
 * Two refusals, because a clock rejection is answered with one immediate second send, and that has
 * to fail as well.
 */
const refusePublish = (code: string) => (net: ServiceNetwork) => {
  net.faults.on({ path: '/v1/devices/publish', times: 2 }, { status: 401, code })
}

describe('what the store says of this device', () => {
  it.each<[string, string, ((net: ServiceNetwork) => void)?, ((started: Started) => void)?]>([
    ['is listed', 'registered'],
    [
      'was revoked',
      'revoked',
      undefined,
      ({ entry }) => void Object.assign(entry, { revoked: true }),
    ],
    ['was dropped', 'evicted', undefined, ({ entries }) => entries.clear()],
    ['could not be registered yet', 'pending', refusePublish('ERR_SERVER')],
    [
      'could not be registered because of the clock',
      'pending',
      refusePublish('ERR_REPLAY_SUSPECTED'),
      ({ desk, session }) =>
        desk.disk.preferences.delete(`device.pending_publish.v1.${session.deviceId}`),
    ],
    [
      'cannot be asked for',
      'unknown',
      undefined,
      ({ net }) => void net.faults.on({ path: '/v1/devices' }, { code: 'ERR_SERVER' }),
    ],
  ])('when it %s: %s', async (_, state, prepare, change) => {
    const started = await start(prepare)
    // The device hears nothing of these changes until it asks. Where the pending note is deleted,
    // only the remembered clock rejection still leads to `pending`.
    change?.(started)
    expect(await started.desk.device.selfDeviceState(started.session)).toBe(state)
  })
})

it('registers later what the store did not take, and its one-time prekeys are replaced then', async () => {
  const { net, desk, session, isPublished, entries } = await start((network) => {
    network.faults.on({ path: '/v1/devices/publish', times: 2 }, 'cut-after-applying')
    network.faults.on({ path: '/v1/devices/publish', times: 1 }, { code: 'ERR_SERVER' })
    network.faults.on({ path: '/v1/devices/publish', times: 1 }, { delay: 30 })
  })
  expect(isPublished).toBe(false)
  // Started together, but queued in this order: a publish that succeeds clears the mark of the
  // last exchange before `replaceOpksOnce` reads it.
  const atStart = () =>
    Promise.all([desk.device.retryPendingPublish(session), desk.device.replaceOpksOnce(session)])

  for (let starts = 0; starts < 3; starts++) {
    await atStart()
    expect(entries.get(session.deviceId).oneTimePrekeys).toHaveLength(20)
  }
  // Each publish carries the same device id, so the repeats end in one entry beside the account's
  // other device.
  expect(net.state.accounts.get(session.did)?.devices.size).toBe(2)
})

it('does not bring back a deleted device by sending its registration again', async () => {
  const { desk, session } = await start(refusePublish('ERR_SERVER'))
  desk.disk.secrets.clear() // as a deletion does first
  // Unlike `publishDevice`, the retry does not store the keys before it sends. Doing so would put
  // back the secrets just deleted.
  await desk.device.retryPendingPublish(session)
  expect(desk.disk.secrets.size).toBe(0)
})

describe('a device that was signed out', () => {
  async function suspended() {
    const started = await start()
    await started.desk.device.suspendDeviceSessionForDid(started.account.did)
    return started
  }

  it('comes back as the same one', async () => {
    const { desk, account, session } = await suspended()
    expect(await desk.device.loadDeviceSession()).toBeNull()

    const recovered = await desk.device.recoverSuspendedDevice(account.did)
    expect(recovered).toEqual(session)
    // Recovery only hands the session back; the slot stays suspended until this save puts the
    // device in use.
    if (recovered) await desk.device.saveDeviceSession(recovered)
    expect(await desk.device.loadDeviceSession()).toEqual(session)
  })

  it.each<[string, string, (started: Started) => unknown]>([
    ['no longer listed', '', ({ entries }) => entries.clear()],
    ['revoked', '', ({ entry }) => Object.assign(entry, { revoked: true })],
    [
      'of another installation',
      '',
      ({ desk }) => Object.assign(desk.disk, { installId: '00'.repeat(16) }),
    ],
    [
      'listed with another signer',
      'ERR_DEVICE_REGISTRATION_UNCONFIRMED',
      ({ entry }) => Object.assign(entry.bundle, { signerPub: btoa('another one') }),
    ],
    [
      'that of another account',
      'ERR_DEVICE_SESSION_IDENTITY',
      ({ desk: { disk } }) => {
        // The key stays and only the DID inside the text changes, so this account's slot now holds
        // a session with a different DID.
        const [[key, text]] = disk.secrets
        disk.secrets.set(key, text.replace('did:vq:', 'did:vq:0'))
      },
    ],
    [
      'being published',
      'ERR_DEVICE_REGISTRATION_UNCONFIRMED',
      ({ net, desk, session }) => {
        net.faults.on({ path: '/v1/devices/publish' }, 'silent')
        // Not awaited: the publish is noted as under way before its first await, so the recovery
        // that follows already finds it.
        void desk.device.publishDevice(session, {} as never)
      },
    ],
    [
      'deleted meanwhile',
      'ERR_DEVICE_SESSION_CHANGED',
      ({ net, desk }) => {
        // Runs when the list is requested, between the two reads of the slot, so the second read
        // no longer finds the suspended device.
        const before = () => desk.disk.secrets.clear()
        net.faults.on({ path: '/v1/devices' }, { before })
      },
    ],
  ])('does not come back when it is %s', async (_, code, change) => {
    const started = await suspended()
    const { desk, account } = started
    change(started)
    const recovered = desk.device.recoverSuspendedDevice(account.did)
    await (code ? expect(recovered).rejects.toThrow(code) : expect(recovered).resolves.toBeNull())
  })

  it('stays signed out when the sign-in is given up, and the other device stays in use', async () => {
    const { net, desk, account } = await suspended()
    const { session: other } = await desk.enroll(net.phone.createAccount())
    const recovered = await desk.device.recoverSuspendedDevice(account.did)
    if (!recovered) throw new Error('nothing to resume')
    const before = structuredClone(desk.disk)

    for (let asked = 0; asked < 3; asked++) {
      let left = asked
      // `canReactivate` agrees `asked` times and then refuses: with 2 it answers true, true,
      // false. So the save is given up at its first, second and third question in turn, and must
      // leave the disk as it was each time.
      const save = desk.device.saveDeviceSession(recovered, { canReactivate: () => left-- > 0 })
      await expect(save).rejects.toThrow('ERR_DEVICE_SESSION_CHANGED')
      expect(desk.disk).toEqual(before)
    }
    expect(await desk.device.loadDeviceSession()).toEqual(other)
  })
})
