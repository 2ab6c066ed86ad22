/*
 * Several devices of one account change the same session's preference against a test network, and
 * the tests check what the store and each device end up with. Each device has its own
 * installation, preference store and sync; the network's stored preference is what they share.
 * Faults on the put path make pushes fail or go unanswered, and starting a stopped device's
 * installation again plays a program restart. Pushes run in the background, so tests wait until a
 * fault was hit or a value has arrived before the next step.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { createConvPrefGateway } from '../../../gateways/index.ts'
import { testNetwork } from '../../../gateways/testing/network.ts'
import { signIn } from '../../../gateways/testing/signed-in.ts'
import { temporaryInstallation } from '../../message/testing/temporary.ts'
import { createPrefSync } from './pref-sync.ts'
import { createConvPrefsStore } from './store.ts'

const SESSION = 'ab'.repeat(32)
const PUT = '/v1/conv-prefs/put'
/** For a machine that is busy with other tests. */
const BUSY = { timeout: 20_000 }

/** An account on the network, with as many devices as the test wants. */
async function account() {
  const net = await testNetwork()
  const { store, account: phone } = signIn(net)
  // Looked up anew at each call, because nothing is there before the first push; holds keeps
  // trying until it is.
  const stored = () => net.state.accounts.get(phone.did)?.prefs.get(SESSION)

  // Without an argument this is a new device. Given the installation of a stopped one, it is the
  // same device after a restart, with only what was stored there.
  async function device(installation = temporaryInstallation()) {
    const { accounts, prefRows, clock, stop } = installation.start()
    onTestFinished(stop)
    // The sync and the preference store are handed this same object, and some tests replace single
    // writes on it to let them fail or hang.
    const repository = {
      ...accounts,
      ...prefRows,
      getAccountDb: () => accounts.getAccountDb(),
    }
    const notifyMuteCommitted = vi.fn(async () => {})
    const sync = createPrefSync({
      ...createConvPrefGateway(store),
      repository,
      notifyMuteCommitted,
      serverTimeNow: () => clock.now,
    })
    const prefs = createConvPrefsStore({
      repository,
      loadSync: async () => sync,
      serverTimeNow: () => clock.now,
      applyGroupNotePrefs: async () => {},
    })
    onTestFinished(prefs.clearConvPrefsInMemory)
    await prefs.loadConvPrefsForDid(phone.did)
    const shows = (pref: object) =>
      vi.waitFor(() => expect(prefs.getPref(SESSION)).toMatchObject(pref), BUSY)
    return { ...prefs, notifyMuteCommitted, repository, installation, stop, shows }
  }
  const holds = (pref: object) => vi.waitFor(() => expect(stored()).toMatchObject(pref), BUSY)
  return { net, device, stored, holds }
}

describe('a change that another device does not know of', () => {
  it('is kept when that one then changes something else', async () => {
    const { device, holds } = await account()
    const [first, second] = [await device(), await device()]
    first.setPinned(SESSION, true)
    first.advanceReadWatermark(SESSION, 90)
    // The store gives numbers as strings, so the read mark is '90' here and 90 on a device.
    await holds({ pinned: true, readWm: '90' })
    second.setMuted(SESSION, true, 5000)
    const merged = { pinned: true, muted: true, muteUntil: 5000, readWatermark: 90, version: 3 }
    // Two changes by the first device and the mute make version 3; the read mark sent below makes
    // it 4.
    await second.shows(merged)
    expect(second.notifyMuteCommitted).toHaveBeenCalledOnce()
    // What is sent next would otherwise take it away.
    second.advanceReadWatermark(SESSION, 91)
    await holds({ pinned: true, muted: true, readWm: '91', version: '4' })
    await first.syncConvPrefs()
    await first.shows({ ...merged, readWatermark: 91, version: 4 })
  })

  it('gives way to one that failed before, and is sent with a later one', async () => {
    const { net, device, holds } = await account()
    const [first, second] = [await device(), await device()]
    const down = net.faults.on({ path: PUT }, { status: 500, code: 'ERR_SERVER' })
    second.setPinned(SESSION, true)
    await vi.waitFor(() => expect(down.hits).toBeGreaterThan(0), BUSY)
    // Tries the pin a second time while the store is still failing, so it stays owed.
    await second.syncConvPrefs()
    down.lift()
    // Muting and lifting the mute leave the values as they were but bring the store to version 2,
    // ahead of the single change on the second device.
    first.setMuted(SESSION, true)
    first.setMuted(SESSION, false)
    await holds({ muted: false, version: '2' })
    // Nothing is pinned again here. The owed pin has to travel with this read mark.
    second.advanceReadWatermark(SESSION, 90)
    await holds({ pinned: true, readWm: '90' })
  })
})

it('takes nothing away that another device has changed since a push failed', async () => {
  const { net, device, holds } = await account()
  const [first, second] = [await device(), await device()]
  const down = net.faults.on({ path: PUT }, { status: 500, code: 'ERR_SERVER' })
  first.setMuted(SESSION, true)
  // Lifting the fault before the push has met it would let the mute through, and nothing would be
  // owed.
  await vi.waitFor(() => expect(down.hits).toBeGreaterThan(0), BUSY)
  down.lift()
  second.setPinned(SESSION, true)
  // That muted is still false shows that the store never got the first device's mute.
  await holds({ pinned: true, muted: false })
  first.advanceReadWatermark(SESSION, 90)
  await holds({ pinned: true, muted: true, readWm: '90' })
  await first.shows({ pinned: true, muted: true })
})

it('sends what failed with the next look, and then tells of a mute', async () => {
  const { net, device, holds } = await account()
  const { setMuted, syncConvPrefs, notifyMuteCommitted } = await device()
  const down = net.faults.on({ path: PUT }, { status: 500, code: 'ERR_SERVER' })
  setMuted(SESSION, true)
  await vi.waitFor(() => expect(down.hits).toBeGreaterThan(0), BUSY)
  await syncConvPrefs()
  // The others are told of a mute only once the store has taken it, and two failed attempts have
  // not done that.
  expect(notifyMuteCommitted).not.toHaveBeenCalled()
  down.lift()
  await syncConvPrefs()
  await holds({ muted: true, muteUntil: '0', hidden: false })
  expect(notifyMuteCommitted).toHaveBeenCalledOnce()
})

it('sends a pin that had not arrived when the program ended', async () => {
  const { net, device, holds } = await account()
  const [first, second] = [await device(), await device()]
  const down = net.faults.on({ path: PUT }, { status: 500, code: 'ERR_SERVER' })
  first.setPinned(SESSION, true)
  await vi.waitFor(() => expect(down.hits).toBeGreaterThan(0), BUSY)
  await first.stop()
  down.lift()
  second.setMuted(SESSION, true)
  second.advanceReadWatermark(SESSION, 90) // the store's version is the higher one then
  await holds({ pinned: false, muted: true, readWm: '90' })

  // The new start shares only the installation with the first one, so the pin must come from what
  // was stored before the end.
  const again = await device(first.installation)
  await again.syncConvPrefs()
  await again.shows({ pinned: true, muted: true })
  await holds({ pinned: true, muted: true })
})

it('sends a pin that was waiting for a silent store when the program ended', async () => {
  const { net, device, holds } = await account()
  const [first, second] = [await device(), await device()]
  // Only the first push goes unanswered. The pin made after it waits behind that push and has not
  // been tried itself when the program ends.
  const silent = net.faults.on({ path: PUT, times: 1 }, 'silent')
  first.advanceReadWatermark(SESSION, 80)
  await vi.waitFor(() => expect(silent.hits).toBe(1), BUSY)
  first.setPinned(SESSION, true)
  // Three changes put the store at version 3, above the two made on the first device.
  for (const until of [5000, 6000, 7000]) second.setMuted(SESSION, true, until)
  await holds({ pinned: false, muteUntil: '7000' })
  await first.stop()
  first.clearConvPrefsInMemory()

  const again = await device(first.installation)
  await again.syncConvPrefs()
  await holds({ pinned: true, muteUntil: '7000', readWm: '80' })
})

// One lost mark leaves the device at the same version as the other's pin, two leave it higher. By
// version alone mergeRemote would skip the pin in both cases, as same-version and as local-newer.
it.each([1, 2])('takes over a pin although %i read marks of its own were lost', async (marks) => {
  const { net, device, holds } = await account()
  const [first, second] = [await device(), await device()]
  const down = net.faults.on({ path: PUT }, { status: 500, code: 'ERR_SERVER' })
  for (let read = 1; read <= marks; read++) second.advanceReadWatermark(SESSION, 90 + read)
  await vi.waitFor(() => expect(down.hits).toBeGreaterThan(0), BUSY)
  await second.stop()
  down.lift()
  first.setPinned(SESSION, true)
  await holds({ pinned: true })

  const again = await device(second.installation)
  await again.syncConvPrefs()
  await again.shows({ pinned: true, readWatermark: 90 + marks })
  await holds({ pinned: true, readWm: `${90 + marks}` })
})

it('takes over a pin although the program ended as it wrote a read mark of its own', async () => {
  const { net, device, holds } = await account()
  const [first, second] = [await device(), await device()]
  // Comes before the writes are counted, so that nothing this look stores can use up the one write
  // let through below.
  await second.syncConvPrefs()
  const silent = net.faults.on({ path: PUT, times: 1 }, 'silent')
  const { repository } = second
  const { upsertPref, writeCursor } = repository
  let writes = 0
  // Both writes share one counter: the first goes through, and later ones stay pending forever, as
  // if the program had ended between them.
  const unlessEnded =
    <Args extends unknown[]>(write: (...args: Args) => Promise<void>) =>
    (...args: Args) =>
      writes++ === 0 ? write(...args) : new Promise<void>(() => {})
  Object.assign(repository, {
    upsertPref: unlessEnded(upsertPref),
    writeCursor: unlessEnded(writeCursor),
  })
  second.advanceReadWatermark(SESSION, 90)
  await vi.waitFor(() => expect(silent.hits).toBe(1), BUSY)
  await second.stop()
  second.clearConvPrefsInMemory()
  first.setPinned(SESSION, true)
  await holds({ pinned: true })

  const again = await device(second.installation)
  await again.syncConvPrefs()
  await again.shows({ pinned: true })
})

it('reads only what has changed, once all before that is stored here', async () => {
  const { net, device, holds } = await account()
  const first = await device()
  first.setPinned(SESSION, true)
  await holds({ pinned: true })
  const asked: unknown[] = []
  // Notes from which point each look asks for changes.
  const before = ({ sinceOwnerSeq }: { sinceOwnerSeq?: unknown }) => void asked.push(sinceOwnerSeq)
  net.faults.on({ path: '/v1/conv-prefs/list' }, { before })

  const second = await device()
  const { upsertPref } = second.repository
  // The look does not reject when a row cannot be stored, but it must not move its starting point
  // either.
  second.repository.upsertPref = () => Promise.reject(new Error('disk full'))
  await second.syncConvPrefs()
  expect(second.getPref(SESSION)).toMatchObject({ pinned: false })
  second.repository.upsertPref = upsertPref
  await second.syncConvPrefs()
  await second.stop()
  const again = await device(second.installation)
  await again.syncConvPrefs()
  expect(again.getPref(SESSION)).toMatchObject({ pinned: true })
  // The first look starts at 0, and so does the second, because the row was not stored. Only after
  // that succeeded does the restarted device ask from 1, and it shows the pin from its own
  // database.
  expect(asked).toEqual(['0', '0', '1'])
})
