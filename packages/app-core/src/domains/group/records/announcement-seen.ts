import { sha256 } from '../../../crypto/index.ts'
import {
  asRecord,
  bytesToHex,
  createKeyedQueue,
  didHex,
  messageOf,
  parseJson,
  utf8,
} from '../../../lib/index.ts'
import type { SecretStore } from '../../../storage/index.ts'
import { pendingGroupWork } from '../pending-group-work.ts'
import type { GroupAnnouncement } from './announcement.ts'

/** Digests stand for texts; an empty one for none. */
interface Seen {
  /** Of the text that the group shows. */
  readonly digest: string
  /** Counts the texts that this device has shown. */
  readonly revision: number
  /** Of the text that the user read last. */
  readonly seenDigest: string
}

/** Earlier versions kept the group's meta version at which the user read it. */
type SeenRecord = Seen | number

const isCount = (value: unknown, least: number): value is number =>
  Number.isSafeInteger(value) && (value as number) >= least

const isDigest = (value: unknown): value is string =>
  typeof value === 'string' && /^([0-9a-f]{64})?$/.test(value)

function decode(raw: string | null): SeenRecord {
  if (!raw) return 0
  const stored = parseJson(raw)
  if (isCount(stored, 0)) return stored
  const { digest, revision, seenDigest } = asRecord(stored)
  if (isDigest(digest) && isDigest(seenDigest) && isCount(revision, 1)) {
    return { digest, revision, seenDigest }
  }
  console.warn('[announce] invalid device-local seen record')
  return 0
}

const bannerIdOf = (record: SeenRecord | undefined): string | undefined => {
  if (typeof record !== 'object' || !record.digest || record.digest === record.seenDigest) return
  return `${record.revision}.${record.digest}`
}

const storageKeyOf = (did: string, groupId: string): string => `ann-seen.${didHex(did)}.${groupId}`

/** Binds the text to the account and the group. */
const digestOf = (storageKey: string, text: string): string =>
  bytesToHex(sha256(utf8(JSON.stringify([storageKey, text]))))

/** What follows from a readable view, or the same record. */
function observed(record: SeenRecord, view: GroupAnnouncement, storageKey: string): SeenRecord {
  const { hasEnc, plain, metaVersion } = view
  if (hasEnc && !plain) return record
  const digest = plain?.text ? digestOf(storageKey, plain.text) : ''
  if (typeof record === 'object') {
    return record.digest === digest ? record : { ...record, digest, revision: record.revision + 1 }
  }
  if (metaVersion < record || (record === 0 && !digest)) return record
  const wasRead = record > 0 && metaVersion === record
  return { digest, revision: 1, seenDigest: wasRead ? digest : '' }
}

/** Which announcements the user has read on this device. Nothing here fails. */
export function createAnnouncementSeen(
  storage: SecretStore,
  cached: (did: string, groupId: string) => GroupAnnouncement | undefined,
  emit: () => void,
) {
  const inTurn = createKeyedQueue()
  /** Those that were read from the disk. Another map after each reset. */
  let records = new Map<string, SeenRecord>()
  let loadOnce = pendingGroupWork<string, void>()
  /** How often each was cleared: what was read before that is dropped. */
  const clearings = new Map<string, number>()
  const clearingOf = (storageKey: string): number => clearings.get(storageKey) ?? 0

  const warn = (what: string) => (error: unknown) =>
    console.warn(`[announce] seen ${what} failed`, messageOf(error))

  const write = (storageKey: string, record: SeenRecord): Promise<void> =>
    inTurn(storageKey, () => storage.set(storageKey, JSON.stringify(record))).catch(
      warn('persistence'),
    )

  async function observe(did: string, groupId: string, view: GroupAnnouncement): Promise<void> {
    const storageKey = storageKeyOf(did, groupId)
    const record = records.get(storageKey)
    if (record === undefined) return
    const next = observed(record, view, storageKey)
    if (next === record) return
    records.set(storageKey, next)
    await write(storageKey, next)
  }

  async function load(did: string, groupId: string): Promise<void> {
    const storageKey = storageKeyOf(did, groupId)
    const [current, clearing] = [records, clearingOf(storageKey)]
    try {
      const raw = await inTurn(storageKey, () => storage.get(storageKey))
      if (current !== records || clearing !== clearingOf(storageKey)) return
      records.set(storageKey, decode(raw))
    } catch (error) {
      warn('load')(error)
      return
    }
    const view = cached(did, groupId)
    const isWritten = view && observe(did, groupId, view)
    emit()
    await isWritten
  }

  return {
    /** Takes note of what the group shows now. Of a record that is not loaded, loading does that. */
    observe,

    async hydrateAnnouncementSeen(did: string, groupId: string): Promise<void> {
      const storageKey = storageKeyOf(did, groupId)
      if (records.has(storageKey)) return
      // One that began before the record was cleared brings nothing any more.
      await loadOnce(`${clearingOf(storageKey)} ${storageKey}`, () => load(did, groupId))
    },

    getAnnouncementBannerId: (did: string, groupId: string): string | undefined =>
      bannerIdOf(records.get(storageKeyOf(did, groupId))),

    /** False where the group shows another text by now. */
    async markAnnouncementBodySeen(
      did: string,
      groupId: string,
      bannerId: string,
    ): Promise<boolean> {
      const storageKey = storageKeyOf(did, groupId)
      const record = records.get(storageKey)
      if (typeof record !== 'object' || bannerIdOf(record) !== bannerId) return false
      const next = { ...record, seenDigest: record.digest }
      records.set(storageKey, next)
      const isWritten = write(storageKey, next)
      emit()
      await isWritten
      return true
    },

    clear(did: string, groupId: string): Promise<void> {
      const storageKey = storageKeyOf(did, groupId)
      clearings.set(storageKey, clearingOf(storageKey) + 1)
      records.delete(storageKey)
      return inTurn(storageKey, () => storage.remove(storageKey)).catch(warn('persistence'))
    },

    reset(): void {
      records = new Map()
      loadOnce = pendingGroupWork()
    },
  }
}
