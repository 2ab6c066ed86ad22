/*
 * Follows prekeys through rotation, top-up, replacement and expiry, with a test network that
 * shares the faked clock. Most tests compare `held`, the record on this device, with `offered`,
 * what the store would give to others. The last two check that upkeep writes nothing for a
 * suspended device and does not revive a deleted one.
 */
import { setImmediate } from 'node:timers/promises'
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { testNetwork } from '../../../gateways/testing/network.ts'
import { hexToB64 } from '../../../lib/index.ts'
import { immortal, type Life } from '../../../storage/testing/life.ts'
import { signedPrekeysOf } from './index.ts'
import { install } from './testing/installation.ts'

const DAY_MS = 24 * 3_600_000

const passDays = (days: number) => vi.setSystemTime(Date.now() + days * DAY_MS)

beforeEach(() => {
  // Only `Date` is faked. Real timers go on running, which the wait with `setImmediate` in the
  // last test relies on.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
})

/**
 * `life` wraps the writes to the disk, so a test can stop one halfway.
 */
async function enrolledDevice(life: Life = immortal) {
  const net = await testNetwork({ now: () => Date.now() })
  const account = net.phone.createAccount()
  const { disk, device, enroll } = install(net, undefined, life)
  const { session } = await enroll(account)

  return {
    net,
    disk,
    device,
    session,
    // Reads the record anew, since `session` keeps the prekeys from enrollment and is out of date
    // after a rotation.
    async held() {
      const stored = await device.loadDeviceSession()
      if (!stored) throw new Error('no device')
      return stored
    },
    /** What the store gives to others. */
    offered() {
      const entry = net.state.accounts.get(account.did)?.devices.get(session.deviceId)
      if (!entry) throw new Error('no registration')
      const { signedPrekey } = entry.bundle as { signedPrekey: { id: number; pub: string } }
      return { signedPrekey, opks: entry.oneTimePrekeys.map(({ pub }) => pub) }
    },
  }
}

describe('the signed prekey', () => {
  it('is replaced every seven days, and opens first messages for 14 days more', async () => {
    const { device, session, held, offered } = await enrolledDevice()
    const pubs = async () => signedPrekeysOf(await held()).map(({ pub }) => pub)
    const seen = [session.spkPub]

    // The prekey is new, so nothing is due yet.
    await device.maybeRotateSpk(session)
    expect(await pubs()).toEqual(seen)
    for (const days of [7, 7, 7]) {
      passDays(days)
      await device.maybeRotateSpk(session)
      // The newest goes to the front, which is the order that `signedPrekeysOf` gives.
      seen.unshift((await held()).spkPub)
    }

    expect(offered().signedPrekey).toMatchObject({ id: 4, pub: hexToB64(seen[0]) })
    expect(new Set(seen).size).toBe(4)
    // Four prekeys were made, on days 0, 7, 14 and 21. The first was retired on day 7, is 14 days
    // past that on day 21 and is gone; the second, retired on day 14, still opens messages.
    expect(await pubs()).toEqual(seen.slice(0, 3))
  })

  it('is known here though the reply of the store is lost, and goes there again', async () => {
    const { net, device, session, held, offered } = await enrolledDevice()
    const place = { path: '/v1/users/signed-prekey', times: 2 }
    // The store applies the request, but its reply is lost, both times that it is sent.
    const fault = net.faults.on(place, 'cut-after-applying')

    await expect(device.rotateSpk(session)).rejects.toThrow()
    expect(fault.hits).toBe(2)
    const { pub } = offered().signedPrekey
    // The device kept the new prekey although the call failed, so a message sealed to it can still
    // be opened.
    expect(signedPrekeysOf(await held()).map((key) => hexToB64(key.pub))).toContain(pub)

    await device.rotateSpk(session)
    expect(hexToB64((await held()).spkPub)).toBe(pub)
    // The second call completes the same prekey: the id is 2 and not 3.
    expect(offered().signedPrekey).toMatchObject({ id: 2, pub })
  })
})

describe('one-time prekeys', () => {
  it('are topped up at the next start when the store was away', async () => {
    const { net, device, session, offered } = await enrolledDevice()
    const fault = net.faults.on({ path: '/v1/users/prekeys', times: 1 }, { code: 'ERR_SERVER' })
    await device.topUpOpksIfNeeded(session)
    // The failed top-up does not reject, and the store still has the 4 prekeys from enrollment.
    expect([fault.hits, offered().opks.length]).toEqual([1, 4])

    await device.topUpOpksIfNeeded(session)
    expect(offered().opks).toHaveLength(20)
    await device.topUpOpksIfNeeded(session)
    // With 20 in the store another top-up adds none.
    expect(offered().opks).toHaveLength(20)
  })

  it('do not grow for ever: the store gets new ones, and the others go after 14 days', async () => {
    const { device, session, held, offered } = await enrolledDevice()
    await device.replaceOpksOnce(session)
    await device.replenishOpks(session, 300)
    const before = (await held()).opks.length

    await device.replaceOpksOnce(session)
    // The replaced prekeys stay here beside the 20 new ones, for messages already on their way,
    // while the store offers only the new ones.
    expect((await held()).opks).toHaveLength(before + 20)
    expect(offered().opks).toHaveLength(20)

    passDays(13)
    // The rotation is what gives expiry a chance to happen. At 13 days all are kept; at exactly 14
    // only those that the store offers remain.
    await device.rotateSpk(session)
    expect((await held()).opks).toHaveLength(before + 20)
    passDays(1)
    await device.rotateSpk(session)
    expect((await held()).opks.map(({ pub }) => hexToB64(pub))).toEqual(offered().opks)
  })
})

it('makes no keys for a device that is signed out', async () => {
  const { disk, device, session } = await enrolledDevice()
  await device.suspendDeviceSessionForDid(session.did)
  const before = structuredClone(disk)
  // Both are called with the session from before the suspension. They must refuse it by the stored
  // state and leave the disk as it was.
  for (const work of [device.rotateSpk, device.replenishOpks]) {
    await expect(work(session)).rejects.toThrow('ERR_INACTIVE_DEVICE_SESSION')
  }
  expect(disk).toEqual(before)
})

it('leaves nothing when the device is deleted in the middle of its upkeep', async () => {
  const writing = Promise.withResolvers<void>()
  const held = Promise.withResolvers<void>()
  let isHeld = false
  const life: Life = {
    ...immortal,
    // Holds a single write of a slot: `writing` reports that it was reached, and `held` lets it go
    // on. The flag is cleared first, so later writes pass.
    async write(what, make) {
      if (isHeld && what.startsWith('device.session.v1.')) {
        isHeld = false
        writing.resolve()
        await held.promise
      }
      return make()
    },
  }
  const { disk, device, session } = await enrolledDevice(life)

  // Set only after enrollment, whose own writes to the slot must not be held.
  isHeld = true
  const work = device.replenishOpks(session).catch(() => {})
  await writing.promise
  const deletion = device.clearDeviceSession()
  await setImmediate() // as far as it gets before the write
  held.resolve()
  await Promise.all([work, deletion])

  // Whichever way the two interleave, the write that was under way must not outlast the deletion.
  expect([...disk.secrets.keys()]).toEqual([])
})
