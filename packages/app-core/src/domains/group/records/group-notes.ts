import type { ConvPref } from '../../../gateways/index.ts'
import {
  AppCoreError,
  asNumber,
  asRecord,
  asText,
  createKeyedQueue,
  createLaterTries,
  createListeners,
  didHex,
  messageOf,
} from '../../../lib/index.ts'
import type { SecretStore } from '../../../storage/index.ts'
import { groupSessionId } from '../../conversation/index.ts'
import type { GroupDescriptionRemote } from './group-description.ts'
import { parseSecret } from './parse-secret.ts'

/** In UTF-16 units. */
export const GROUP_NOTE_MAX = 200

interface SavedNote {
  readonly text: string
  /** Of the record at the store that the text belongs to; 0 before the first exchange. */
  readonly version: number
  /** The store does not have the text yet. */
  readonly pending: boolean
}

interface Entry {
  readonly ownerDid: string
  readonly groupId: string
  readonly storageKey: string
  shown: string
  /** Undefined until it was read. */
  saved?: SavedNote
  syncing?: Promise<void>
  /** The last exchange failed. */
  isOwed: boolean
  isSaving: boolean
}

const keyOf = (ownerDid: string, groupId: string): string =>
  `group-note.${didHex(ownerDid)}.${groupId}`

const syncedKeyOf = (storageKey: string): string => `${storageKey}.sync`

const warn = (what: string) => (error: unknown) =>
  console.warn(`[group-note] ${what}`, messageOf(error))

async function readNote(storage: SecretStore, storageKey: string): Promise<SavedNote> {
  const text = await storage.get(syncedKeyOf(storageKey))
  // Earlier versions kept the text alone, and told nobody.
  if (!text) return { text: (await storage.get(storageKey)) ?? '', version: 0, pending: false }
  const stored = asRecord(parseSecret(text))
  return {
    text: asText(stored.text),
    version: asNumber(stored.version),
    pending: stored.pending === true,
  }
}

export type GroupNotes = ReturnType<typeof createGroupNotes>

/** What the user notes about each group. Nobody else sees it, and all devices of the account do. */
export function createGroupNotes(storage: SecretStore, remote: GroupDescriptionRemote) {
  const listeners = createListeners<[]>(warn('listener failed'))
  /** By group. Another map for each account: work that outlives it compares its entry. */
  let entries = new Map<string, Entry>()
  const inTurn = createKeyedQueue()
  /** The account's other devices have a note only when it has arrived at the store. */
  const later = createLaterTries(async (groupId) => {
    const entry = entries.get(groupId)
    if (entry) await sync(entry)
  })

  const isLive = (entry: Entry): boolean => entries.get(entry.groupId) === entry

  function entryOf(ownerDid: string, groupId: string): Entry {
    const known = entries.get(groupId)
    if (known && didHex(known.ownerDid) === didHex(ownerDid)) return known
    const entry: Entry = {
      ownerDid,
      groupId,
      storageKey: keyOf(ownerDid, groupId),
      shown: '',
      isOwed: false,
      isSaving: false,
    }
    entries.set(groupId, entry)
    return entry
  }

  function show(entry: Entry, text: string): void {
    if (entry.shown === text || !isLive(entry)) return
    entry.shown = text
    listeners.emit()
  }

  /** Whoever reads it first shows it, also where the store does not answer after that. */
  async function load(entry: Entry): Promise<SavedNote> {
    if (entry.saved) return entry.saved
    const saved = await readNote(storage, entry.storageKey)
    entry.saved = saved
    if (!entry.shown) show(entry, saved.text)
    return saved
  }

  async function persist(entry: Entry, note: SavedNote): Promise<void> {
    await storage.set(syncedKeyOf(entry.storageKey), JSON.stringify(note))
    entry.saved = note
    show(entry, note.text)
  }

  /** One exchange with the store. `incoming` is the record that a pull has just brought. */
  async function exchange(entry: Entry, incoming?: ConvPref): Promise<void> {
    const { ownerDid, groupId } = entry
    const sessionId = groupSessionId(groupId)
    const live = () => isLive(entry)
    const saved = await load(entry)
    const current = incoming && !saved.pending ? incoming : await remote.read(ownerDid, sessionId)
    if (!live()) return
    const isUntold = saved.version === 0 && saved.text !== ''
    if (saved.pending || (!current && isUntold)) {
      const version = await remote.write(ownerDid, sessionId, saved.text, current, live)
      if (live()) await persist(entry, { text: saved.text, version, pending: false })
      return
    }
    if (!current || current.version <= saved.version) return
    if (isUntold && !current.encryptedGroupDescription) return
    const text = await remote.open(ownerDid, current)
    if (live()) await persist(entry, { text, version: current.version, pending: false })
  }

  async function synchronise(entry: Entry, incoming?: ConvPref): Promise<void> {
    try {
      await inTurn(entry.storageKey, async () => {
        if (isLive(entry)) await exchange(entry, incoming)
      })
      entry.isOwed = false
      if (isLive(entry)) later.note(entry.groupId, false)
    } catch (error) {
      entry.isOwed = true
      if (isLive(entry)) later.note(entry.groupId, true)
      throw error
    }
  }

  /** Joins an exchange that runs, unless a record has come that it may not know. */
  function sync(entry: Entry, incoming?: ConvPref): Promise<void> {
    if (incoming) return synchronise(entry, incoming)
    entry.syncing ??= synchronise(entry).finally(() => {
      entry.syncing = undefined
    })
    return entry.syncing
  }

  return {
    subscribeGroupNotes: listeners.add,

    getGroupNote(groupId: string, ownerDid?: string): string {
      const entry = entries.get(groupId)
      const isMeant = ownerDid === undefined || entry?.storageKey === keyOf(ownerDid, groupId)
      return entry && isMeant ? entry.shown : ''
    },

    /** Shows what is stored here, and asks the store in the background. Never fails. */
    async hydrateGroupNote(ownerDid: string, groupId: string): Promise<void> {
      const entry = entryOf(ownerDid, groupId)
      try {
        await inTurn(entry.storageKey, async () => {
          if (isLive(entry)) await load(entry)
        })
      } catch (error) {
        warn('local read failed')(error)
        return
      }
      sync(entry).catch(warn('sync pending'))
    },

    /**
     * Shown at once, or, if it is to be confirmed, when it is written. The store gets it in the
     * background, as often as it takes.
     */
    async setGroupNote(
      ownerDid: string,
      groupId: string,
      input: string,
      mode: 'optimistic' | 'confirmed' = 'optimistic',
    ): Promise<void> {
      const text = input.trim().slice(0, GROUP_NOTE_MAX)
      const isConfirmed = mode === 'confirmed'
      const entry = entryOf(ownerDid, groupId)
      if (isConfirmed && entry.isSaving) {
        throw new AppCoreError('ERR_BUSY', 'the note is being saved')
      }
      if (entry.saved?.text === text && entry.shown === text) return
      if (isConfirmed) entry.isSaving = true
      else show(entry, text)
      try {
        await inTurn(entry.storageKey, async () => {
          if (!isLive(entry)) throw new AppCoreError('ERR_STALE_SESSION', 'the note is gone')
          const saved = await load(entry)
          if (saved.text === text) show(entry, text)
          else await persist(entry, { text, version: saved.version, pending: true })
        })
        // Not the exchange that may still run: it began without this text.
        synchronise(entry).catch(warn('sync pending'))
      } catch (error) {
        if (isConfirmed) throw error
        warn('not saved')(error)
      } finally {
        if (isConfirmed) entry.isSaving = false
      }
    },

    /** Only from this device. */
    async clearGroupNote(ownerDid: string, groupId: string): Promise<void> {
      const storageKey = keyOf(ownerDid, groupId)
      if (entries.get(groupId)?.storageKey === storageKey) {
        entries.delete(groupId)
        later.note(groupId, false)
        listeners.emit()
      }
      const remove = () =>
        Promise.all([storageKey, syncedKeyOf(storageKey)].map((key) => storage.remove(key)))
      await inTurn(storageKey, remove).catch(warn('not removed'))
    },

    syncGroupNote: (ownerDid: string, groupId: string, incoming?: ConvPref): Promise<void> =>
      sync(entryOf(ownerDid, groupId), incoming),

    /** Takes what a pull has brought, and tries again what the store does not have yet. */
    async applyGroupNotePrefs(ownerDid: string, prefs: readonly ConvPref[]): Promise<void> {
      const incoming = new Map(prefs.map((pref) => [pref.sessionAddr, pref]))
      const own = [...entries.values()].filter(
        ({ ownerDid: owner }) => didHex(owner) === didHex(ownerDid),
      )
      await Promise.allSettled(
        own.map(async (entry) => {
          const pref = incoming.get(groupSessionId(entry.groupId))
          if (pref || entry.saved?.pending || entry.isOwed) await sync(entry, pref)
        }),
      )
    },

    /** What was written before the last end of the program, and did not leave. */
    async resumePendingGroupNotes(ownerDid: string, groupIds: readonly string[]): Promise<void> {
      const current = entries
      for (const groupId of groupIds) {
        if (current.has(groupId)) continue
        try {
          const { pending } = await readNote(storage, keyOf(ownerDid, groupId))
          if (current !== entries) return
          if (pending) sync(entryOf(ownerDid, groupId)).catch(warn('sync pending'))
        } catch (error) {
          warn('local read failed')(error)
        }
      }
    },

    clearGroupNotesInMemory(): void {
      entries = new Map()
      later.forget()
      listeners.emit()
    },
  }
}
