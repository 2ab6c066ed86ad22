/*
 * Runs the preference store over a temporary account database, with the remote exchange either
 * refusing to load or replaced by a scripted one. The first group covers what happens on the
 * device: storing, changes that change nothing, changes made during loading, and the end of a
 * mute. The second covers what is handed to the exchange and how its results and failures come
 * back. What must outlast a restart is checked by stopping one run and starting another over the
 * same installation.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { ALICE } from '../../message/testing/account.ts'
import { temporaryInstallation } from '../../message/testing/temporary.ts'
import { type ConversationPreference, defaultPref } from './preference.ts'
import { type ConvPrefsPorts, createConvPrefsStore } from './store.ts'
import type { PrefSync } from './sync.ts'

type Ports = ConvPrefsPorts<unknown>

/** A store over the account's database; its writes are done when the account is closed. */
function run(installation = temporaryInstallation(), ports: Partial<Ports> = {}) {
  const { accounts, prefRows, clock, stop } = installation.start()
  const repository = {
    ...prefRows,
    getAccountDb: () => accounts.getAccountDb(),
    openAccountDb: accounts.openAccountDb,
  }
  const prefs = createConvPrefsStore({
    repository,
    // The exchange fails to load unless a test brings its own, so the local part has to work
    // without it.
    loadSync: () => Promise.reject(new Error('not here')),
    serverTimeNow: () => clock.now,
    applyGroupNotePrefs: async () => {},
    ...ports,
  })
  onTestFinished(stop)
  // This also clears the store's timers, which could otherwise fire after the test.
  onTestFinished(prefs.clearConvPrefsInMemory)
  return { prefs, repository, clock, stop, installation }
}

describe('a preference', () => {
  it('comes back as it was set, draft and all', async () => {
    const { prefs, stop, installation } = run()
    await prefs.loadConvPrefsForDid(ALICE)
    prefs.setPinned('s', true)
    prefs.setMuted('s', true, 5000)
    prefs.advanceReadWatermark('s', 90)
    prefs.setHidden('s', true)
    prefs.setDraft('s', { text: ' hi', mentions: ['x'], updatedAt: 1 })
    const set = prefs.getPref('s')
    // The pin, the mute and the read mark each raise the version, which makes 3. Hiding and the
    // draft are local and leave it alone.
    expect(set).toMatchObject({ pinnedAt: 1000, muteUntil: 5000, version: 3, updatedAt: 1000 })
    await stop()

    const next = run(installation)
    await next.prefs.loadConvPrefsForDid(ALICE)
    expect(next.prefs.getPref('s')).toEqual(set)
  })

  it('changes only when it is set to something else', () => {
    const { prefs } = run()
    const { subscribeConvPrefs, getPref } = prefs
    // An unset preference is the same object each time, so the identity check below shows that
    // nothing was put in its place.
    const unset = getPref('s')
    const changed = vi.fn()
    subscribeConvPrefs(changed)
    prefs.reviveConversation('s')
    prefs.setMuted('s', false, 5000)
    prefs.advanceReadWatermark('s', 0)
    prefs.clearDraft('s')
    expect([changed.mock.calls, getPref('s') === unset]).toEqual([[], true])
    // Five calls make three changes: the mute, its new end and the draft. The repeated mute and
    // the same words at a later time count for nothing, so the version is 2 and the draft keeps
    // its time of 1.
    prefs.setMuted('s', true)
    prefs.setMuted('s', true)
    prefs.setMuted('s', true, 5000)
    prefs.setDraft('s', { text: 'hi', updatedAt: 1 })
    prefs.setDraft('s', { text: 'hi', updatedAt: 2 })
    expect(changed).toHaveBeenCalledTimes(3)
    expect(getPref('s')).toMatchObject({ version: 2, muteUntil: 5000, draft: { updatedAt: 1 } })
  })

  it('that is set while the account loads holds over what is read, and loses nothing of it', async () => {
    const first = run()
    await first.prefs.loadConvPrefsForDid(ALICE)
    first.prefs.setPinned('s', true)
    first.prefs.setDeleted('s', true)
    await first.stop()

    const next = run(first.installation)
    next.clock.now = 2000
    // Not awaited, so that the three changes below fall into the loading.
    const loaded = next.prefs.loadConvPrefsForDid(ALICE)
    next.prefs.setMuted('s', true)
    next.prefs.reviveConversation('s')
    next.prefs.setDraft('s', { text: 'hi', updatedAt: 2000 })
    // The pin comes from the first run, which left version 1; the mute made again on top of it
    // gives 2. Reviving finds nothing to do before the record is read, yet has to undo the stored
    // `deleted` afterwards.
    const expected = {
      pinnedAt: 1000,
      muted: true,
      deleted: false,
      draft: { text: 'hi' },
      version: 2,
    }
    await loaded
    expect(next.prefs.getPref('s')).toMatchObject(expected)
    await next.stop()
    // A third run shows that the combined record reached the database, not just the memory.
    const last = run(first.installation)
    await last.prefs.loadConvPrefsForDid(ALICE)
    expect(last.prefs.getPref('s')).toMatchObject(expected)
  })

  it('tells that a mute is over, which nobody has changed', async () => {
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    const { prefs } = run(undefined, { serverTimeNow: Date.now })
    await prefs.loadConvPrefsForDid(ALICE)
    // Longer than the longest single timer of 60 seconds, so the store waits in two steps, 60 and
    // then 30.
    prefs.setMuted('s', true, Date.now() + 90_000)
    const heard: boolean[] = []
    prefs.subscribeConvPrefs(() => heard.push(prefs.isConvMuted('s')))
    await vi.advanceTimersByTimeAsync(89_000)
    expect(heard).toEqual([])
    // Well past the end, to show that the listeners hear of it exactly once.
    await vi.advanceTimersByTimeAsync(200_000)
    expect(heard).toEqual([false])
  })

  it('is not written over while the stored ones cannot be read', async () => {
    const { prefs: earlier, repository } = run()
    await earlier.loadConvPrefsForDid(ALICE)
    earlier.setPinned('s', true)
    // Fails on the first read only, then passes on to the real one.
    const loadAllPrefs = vi.fn(repository.loadAllPrefs).mockRejectedValueOnce(new Error('locked'))
    const prefs = createConvPrefsStore({
      repository: { ...repository, loadAllPrefs },
      loadSync: () => Promise.reject(new Error('not here')),
      serverTimeNow: () => 2000,
      applyGroupNotePrefs: async () => {},
    })
    // This load ends without an error although nothing was read. The change after it is held back,
    // and is made on top of the stored pin by the second load.
    await prefs.loadConvPrefsForDid(ALICE)
    prefs.setHidden('s', true)
    await prefs.loadConvPrefsForDid(ALICE)
    expect(prefs.getPref('s')).toMatchObject({ pinned: true, hidden: true })
  })
})

describe('the exchange with the store', () => {
  // A complete exchange that does nothing. The parts given by a test are spread last and win; a
  // test that brings its own `pushConvPref` cannot use the returned mock.
  function scripted(sync: Partial<PrefSync>) {
    const pushConvPref = vi.fn<PrefSync['pushConvPref']>(async () => ({ ok: true, retried: false }))
    const unused = vi.fn()
    const whole: PrefSync = {
      pullConvPrefs: async () => ({ applied: 0, skipped: 0, maxOwnerSeq: 0 }),
      flushPendingPush: async () => 0,
      pendingPushIds: () => [],
      clearPrefSyncState: unused,
      pushConvPref,
      ...sync,
    }
    return { pushConvPref, loadSync: async () => whole }
  }

  it('hears of what the devices share, and of which part has changed', async () => {
    const { pushConvPref, loadSync } = scripted({})
    const { prefs } = run(undefined, { loadSync })
    await prefs.loadConvPrefsForDid(ALICE)
    prefs.setHidden('s', true)
    prefs.setPinned('s', true)
    // The push first has to load the exchange, so it comes some turns after the setter has
    // returned.
    await vi.waitFor(() => expect(pushConvPref).toHaveBeenCalled())
    const pinned = prefs.getPref('s')
    // The whole list of calls is compared: hiding, though it came first, must not have been
    // pushed.
    expect(pushConvPref.mock.calls).toEqual([
      [pinned, expect.any(Function), ['pinned', 'pinnedAt'], ALICE],
    ])

    const [, adoptReplay] = pushConvPref.mock.calls[0]
    // The user mutes after the push was made. The replayed record brings version 7 and no mute;
    // the version is taken, but the newer mute stays.
    prefs.setMuted('s', true)
    await adoptReplay({ ...pinned, version: 7, muted: false }, pinned)
    expect(prefs.getPref('s')).toMatchObject({ version: 7, muted: true, hidden: true })
    prefs.clearConvPrefsInMemory()
    // The account is gone, so even a higher version is ignored and the default with version 0
    // answers.
    await adoptReplay({ ...pinned, version: 9 }, pinned)
    expect(prefs.getPref('s').version).toBe(0)
  })

  it('reads again by itself what it could not read, until the account goes', async () => {
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    const pullConvPrefs = vi.fn().mockRejectedValue(new Error('no store'))
    const { prefs } = run(undefined, { loadSync: scripted({ pullConvPrefs }).loadSync })
    await prefs.loadConvPrefsForDid(ALICE)
    await prefs.syncConvPrefs()
    // One call at once and one after each 10 seconds make three.
    await vi.advanceTimersByTimeAsync(20_000)
    expect(pullConvPrefs).toHaveBeenCalledTimes(3)
    prefs.clearConvPrefsInMemory()
    // Clearing must have dropped the waiting timer, or a fourth call would come here.
    await vi.advanceTimersByTimeAsync(20_000)
    expect(pullConvPrefs).toHaveBeenCalledTimes(3)
  })

  it('sends again by itself what did not arrive', async () => {
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    const flushPendingPush = vi.fn(async () => 0)
    const pushConvPref = async () => ({ ok: false, retried: false })
    // The store can be read again before it takes anything.
    const pendingPushIds = () => (flushPendingPush.mock.calls.length < 2 ? ['s'] : [])
    const { prefs } = run(undefined, {
      loadSync: scripted({ pushConvPref, flushPendingPush, pendingPushIds }).loadSync,
    })
    await prefs.loadConvPrefsForDid(ALICE)
    prefs.setPinned('s', true)
    await vi.advanceTimersByTimeAsync(60_000)
    expect(flushPendingPush).toHaveBeenCalledTimes(2)
  })

  it('leaves nothing here that could not be stored', async () => {
    let remote: ConversationPreference = { ...defaultPref('s'), pinned: true, version: 4 }
    const { loadSync } = scripted({
      async pullConvPrefs(_, writeLocal) {
        await writeLocal([remote])
        return { applied: 1, skipped: 0, maxOwnerSeq: 1 }
      },
    })
    const { prefs, repository } = run(undefined, { loadSync })
    await prefs.loadConvPrefsForDid(ALICE)
    const onRemote = vi.fn()
    prefs.subscribeRemotePrefs(onRemote)
    await prefs.syncConvPrefs()
    // One call with one argument, which is a list of one record.
    expect([prefs.getPref('s'), onRemote.mock.calls]).toEqual([remote, [[[remote]]]])

    // The store holds this same object and looks the method up at each write, so its next write
    // fails.
    repository.upsertPref = () => Promise.reject(new Error('disk full'))
    remote = { ...remote, muted: true, version: 5 }
    await prefs.syncConvPrefs()
    // The record of version 5 was shown and then taken back to version 4, and the remote listeners
    // heard only of the first one.
    expect([prefs.getPref('s').version, onRemote.mock.calls.length]).toEqual([4, 1])
  })
})
