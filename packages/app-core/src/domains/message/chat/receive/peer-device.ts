import { type RatchetSession, roomOfMissing } from '@quorl/crypto-app-sdk'
import { bytesToHex } from '../../../../lib/index.ts'
import {
  type ArchivedSession,
  pruneArchive,
  type SessionArchive,
  type SessionStore,
  SessionStoreUnavailable,
  type WaitingKeys,
} from '../session/index.ts'

type Part = 'session' | 'archive' | 'generation' | 'handshake'

/** What this device shares with one device of a peer, as a batch of messages finds and leaves it. */
export interface PeerDevice {
  readonly accountHex: string
  readonly deviceHex: string
  session: RatchetSession | null
  /** The handshake that made the session, where this device answered it. */
  currentId: string | undefined
  /** The newest first. */
  archived: readonly ArchivedSession[]
  readonly generation: number
  /** The highest number of the device that has been opened, or -1. */
  highWater: number | 'unavailable'
  /** A handshake of this device waits for the peer's answer. */
  awaitsAnswer: boolean
  readonly changed: Set<Part>
}

export const waitingKeysOf = (of: PeerDevice): WaitingKeys => ({
  peer: of.accountHex,
  device: of.deviceHex,
  keys: of.archived.reduce(
    (sum, { s }) => sum + roomOfMissing(s),
    of.session ? roomOfMissing(of.session) : 0,
  ),
})

const ratchetKeyOf = ({ dhs }: RatchetSession): string => bytesToHex(dhs.publicKey)

/**
 * Finishes what a stop between the writes of `savePeerDevices` has left. The stored session may have
 * sealed messages since, so no copy of it ever takes its place: that would use their keys again.
 */
function afterStop(
  stored: RatchetSession | null,
  { currentId, entries }: SessionArchive,
): SessionArchive & { readonly session: RatchetSession | null } {
  const copy = stored && entries.find(({ s }) => ratchetKeyOf(s) === ratchetKeyOf(stored))
  const answered = entries.find(({ id }) => id && id === currentId)
  const others = entries.filter((entry) => entry !== copy && entry !== answered)

  // The session from a handshake has reached the archive, but not its own place.
  if (answered && answered !== copy && (copy || !stored)) {
    const replaced = copy ? [{ ...copy, s: stored }] : []
    return { session: answered.s, currentId, entries: [...replaced, ...others] }
  }
  const rest = entries.filter((entry) => entry !== copy)
  return { session: stored, currentId: copy ? copy.id : currentId, entries: rest }
}

async function load(
  sessions: SessionStore,
  accountHex: string,
  deviceHex: string,
  now: number,
): Promise<PeerDevice> {
  const [stored, archive, generation, highWater] = await Promise.all([
    sessions.loadSession(accountHex, deviceHex),
    sessions.loadArchive(accountHex, deviceHex),
    sessions.loadSessionGen(accountHex, deviceHex),
    sessions.readPeerSeq(accountHex, deviceHex).then(
      (seq) => seq ?? -1,
      () => 'unavailable' as const,
    ),
  ])
  const { session, currentId, entries } = afterStop(stored, archive)
  const archived = pruneArchive(entries, now)
  const changed = new Set<Part>()
  if (session !== stored) changed.add('session').add('archive')
  if (archived.length < archive.entries.length) changed.add('archive')

  const awaitsAnswer = (await sessions.loadPendingInit(accountHex, deviceHex, session)) !== null
  const state = { session, currentId, archived, generation, highWater, awaitsAnswer }
  return { accountHex, deviceHex, ...state, changed }
}

/** Null while the secrets cannot be read: nobody knows then whether there is a session. */
export async function loadPeerDevice(
  ...place: Parameters<typeof load>
): Promise<PeerDevice | null> {
  try {
    return await load(...place)
  } catch (error) {
    if (error instanceof SessionStoreUnavailable) return null
    throw error
  }
}

export async function savePeerDevices(
  sessions: SessionStore,
  devices: readonly PeerDevice[],
  now: number,
): Promise<void> {
  const changed = (...parts: readonly Part[]) =>
    devices.filter((device) => parts.every((part) => device.changed.has(part)))
  const each = (those: readonly PeerDevice[], save: (device: PeerDevice) => Promise<unknown>) =>
    Promise.all(those.map(save))

  const saveArchive = (device: PeerDevice, before: readonly ArchivedSession[] = []) =>
    sessions.saveArchive(device.accountHex, device.deviceHex, {
      currentId: device.currentId,
      entries: pruneArchive([...before, ...device.archived], now),
    })

  // The archive goes first and holds the new session too, so that a stop loses neither the session
  // that it takes the place of, nor the only session that a used handshake can give.
  await each(changed('archive'), (device) => {
    const { session: s, currentId: id, generation: gen } = device
    return saveArchive(device, s && device.changed.has('session') ? [{ id, gen, at: now, s }] : [])
  })
  await each(changed('session'), async ({ accountHex, deviceHex, session }) => {
    if (session) await sessions.saveSession(accountHex, deviceHex, session)
  })
  await each(changed('generation'), ({ accountHex, deviceHex }) =>
    sessions.bumpSessionGen(accountHex, deviceHex),
  )
  await Promise.all([
    each(changed('handshake'), ({ accountHex, deviceHex }) =>
      sessions.clearPendingInit(accountHex, deviceHex),
    ),
    each(changed('archive', 'session'), (device) => saveArchive(device)),
  ])
}
