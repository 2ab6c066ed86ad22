import { expect, it, onTestFinished, vi } from 'vitest'
import { type ConvPref, ServiceError } from '../../../gateways/index.ts'
import { createDisk, secretsOn } from '../../../storage/testing/disk.ts'
import { immortal, type Life, mortal } from '../../../storage/testing/life.ts'
import { groupSessionId } from '../../conversation/index.ts'
import { ALICE } from '../../message/testing/account.ts'
import { createGroupDescriptionRemote } from './group-description.ts'
import { createGroupNotes } from './group-notes.ts'

const GROUP = '1'.repeat(32)
const SESSION = groupSessionId(GROUP)

/** The account's store, which takes a record only on top of the one that it has. */
function createStore() {
  let pref: ConvPref | null = null
  const isDown = { now: false }
  const answer = async () => {
    if (isDown.now) throw new Error('offline')
  }
  return {
    isDown,
    current: () => pref,
    pin: (version: number) => {
      pref = { ...(pref as ConvPref), pinned: true, version }
    },
    async getConvPref() {
      await answer()
      return pref ? { found: true as const, pref } : { found: false as const, pref }
    },
    putConvPref: vi.fn(async (next: ConvPref) => {
      await answer()
      if (next.version <= (pref?.version ?? 0)) throw new ServiceError('ERR_STALE_VERSION', 'stale')
      pref = next
    }),
  }
}

function deviceOf(store = createStore(), disk = createDisk(), life: Life = immortal) {
  const secrets = secretsOn(disk, life)
  const remote = createGroupDescriptionRemote({
    ...store,
    loadRemarkPdk: async () => new Uint8Array(32).fill(3),
    notify: async () => {},
    serverTimeNow: () => 1000,
  })
  const notes = createGroupNotes(secrets, remote)
  onTestFinished(notes.clearGroupNotesInMemory)
  const note = () => notes.getGroupNote(GROUP, ALICE)
  const save = (text: string) => notes.setGroupNote(ALICE, GROUP, text, 'confirmed')
  const sync = () => notes.syncGroupNote(ALICE, GROUP)
  return { store, disk, notes, note, save, sync }
}

it('brings a note to the other devices of the account, sealed', async () => {
  const phone = deviceOf()
  const laptop = deviceOf(phone.store)
  await phone.save('  The quiet ones  ')
  await phone.sync()
  expect(JSON.stringify(phone.store.current())).not.toContain('quiet')
  await laptop.sync()
  expect([phone.note(), laptop.note()]).toEqual(['The quiet ones', 'The quiet ones'])

  phone.store.pin(5)
  await laptop.save('x'.repeat(250))
  await laptop.sync()
  const pulled = phone.store.current() as ConvPref
  expect(pulled).toMatchObject({ pinned: true, version: 6 })
  await phone.notes.applyGroupNotePrefs(ALICE, [pulled])
  expect(phone.note()).toBe('x'.repeat(200))
  await phone.save('')
  await phone.sync()
  await laptop.sync()
  expect([laptop.note(), phone.store.current()?.encryptedGroupDescription]).toEqual(['', ''])
})

it('keeps what is not at the store yet, over what another device writes meanwhile', async () => {
  const { store, disk, save, sync } = deviceOf()
  const other = deviceOf(store)
  store.isDown.now = true
  await save('mine')
  await expect(sync()).rejects.toThrow('offline')
  store.isDown.now = false
  await other.save('theirs')
  await other.sync()

  const restarted = deviceOf(store, disk)
  store.isDown.now = true
  await restarted.notes.resumePendingGroupNotes(ALICE, [GROUP])
  await expect(restarted.sync()).rejects.toThrow('offline')
  await restarted.notes.hydrateGroupNote(ALICE, GROUP)
  expect(restarted.note()).toBe('mine')
  store.isDown.now = false
  await restarted.sync()
  await other.sync()
  expect([restarted.note(), other.note()]).toEqual(['mine', 'mine'])
  expect(JSON.parse([...disk.secrets.values()][0])).toMatchObject({ pending: false, version: 2 })
})

it('sends by itself what did not arrive', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { store, save } = deviceOf()
  store.isDown.now = true
  await save('mine')
  await vi.advanceTimersByTimeAsync(1000)
  expect(store.current()).toBeNull()
  store.isDown.now = false
  await vi.advanceTimersByTimeAsync(30_000)
  expect(store.current()).toMatchObject({ version: 1 })
})

it('tries a record again once when another device was faster', async () => {
  const { store, save, sync, note } = deviceOf()
  await save('first')
  await sync()
  store.putConvPref.mockImplementationOnce(async () => {
    store.pin(9)
    throw new ServiceError('ERR_STALE_VERSION', 'stale')
  })
  await save('second')
  await sync()
  expect(store.current()).toMatchObject({ pinned: true, version: 10 })
  expect(note()).toBe('second')
})

it('tells only a confirmed save that the disk has failed, or another one runs', async () => {
  const { life } = mortal(0)
  const { notes, note, save } = deviceOf(undefined, undefined, life)
  void save('never written')
  await expect(save('second')).rejects.toMatchObject({ code: 'ERR_BUSY' })
  expect(note()).toBe('')
  void notes.setGroupNote(ALICE, GROUP, 'shown at once')
  expect(note()).toBe('shown at once')
})

it('uploads a note of an earlier version only where the store knows nothing of the group', async () => {
  const early = deviceOf()
  const storedAs = `group-note.${ALICE.slice('did:vq:'.length)}.${GROUP}`
  early.disk.secrets.set(storedAs, 'early')
  await early.notes.hydrateGroupNote(ALICE, GROUP)
  await early.sync()
  expect([early.note(), early.store.current()?.version]).toEqual(['early', 1])

  const known = createStore()
  await known.putConvPref({ sessionAddr: SESSION, version: 4 } as ConvPref)
  const late = deviceOf(known)
  late.disk.secrets.set(storedAs, 'early')
  await late.notes.hydrateGroupNote(ALICE, GROUP)
  await late.sync()
  expect([late.note(), known.current()?.version]).toEqual(['early', 4])
  await late.notes.clearGroupNote(ALICE, GROUP)
  expect([late.note(), late.disk.secrets.size]).toEqual(['', 0])
})
