/*
 * Claims, changes, releases and looks up user names. The writes share one path: load the session,
 * encode a record of account, name and time, sign exactly those bytes, post them and turn a
 * failure into an outcome. The reads are sent without a signature and turn the answers into cards.
 */
import { asList, asRecord, asText, bytesToB64, isValidDid, utf8 } from '../lib/index.ts'
import { Writer } from '../lib/proto/index.ts'
import type { ServerClock } from './clock.ts'
import { type JsonClient, ServiceError } from './http/index.ts'
import { did16, plainProof, type SigningSession } from './store/index.ts'

export interface NamePorts
  extends Pick<JsonClient, 'httpPostJson'>,
    Pick<ServerClock, 'serverTimeNow'> {
  readonly baseUrl: string
  loadDeviceSession(): Promise<SigningSession | null>
}

/** How an account presents itself. */
export interface NameCard {
  readonly did: string
  readonly username?: string
  readonly nickname?: string
  readonly avatarRef?: string
}

/** `cooldown`: the account has to wait; `conflict`: the name belongs to another. */
export type NameOutcome =
  | { readonly ok: true }
  | { readonly ok: false; readonly reason: 'cooldown' | 'conflict' | 'network' }

/**
 * Only a 409 is judged by its code. Everything else ends as `network`, also an error that was
 * thrown before anything was sent.
 */
function refusal(error: unknown): NameOutcome {
  if (!(error instanceof ServiceError && error.status === 409)) {
    return { ok: false, reason: 'network' }
  }
  return { ok: false, reason: error.code === 'ERR_IN_COOLDOWN' ? 'cooldown' : 'conflict' }
}

/** The empty name releases the present one. */
const usernameRecord = (did: string, username: string, version: number) =>
  new Writer().bytes(1, did16(did)).bytes(2, utf8(username)).varint(3, version).finish()

/**
 * Empty texts become undefined, except for `did`: it stays empty, and `resolveIdentity` takes that
 * for nobody found.
 */
function toCard(value: unknown): NameCard {
  const { did, username, nickname, avatar_url } = asRecord(value)
  return {
    did: asText(did),
    username: asText(username) || undefined,
    nickname: asText(nickname) || undefined,
    avatarRef: asText(avatar_url) || undefined,
  }
}

export type NameGateway = ReturnType<typeof createNameGateway>

/**
 * Who has which name. Only the search fails where the service does: the other read knows nobody then,
 * and writes say why.
 */
export function createNameGateway(ports: NamePorts) {
  const { baseUrl, httpPostJson, serverTimeNow, loadDeviceSession } = ports

  async function write(path: string, username: string, timeoutMs?: number): Promise<NameOutcome> {
    // Loading the session and signing stand inside the `try` as well, so that their failures come
    // back as an outcome too.
    try {
      const session = await loadDeviceSession()
      if (!session) return { ok: false, reason: 'network' }
      // The time goes in as the record's version, so it is encoded once and the same bytes are
      // sent and signed. A second encoding could carry a later time, and the signature would not
      // fit it.
      const payload = usernameRecord(session.did, username, serverTimeNow())
      const body = { payload: bytesToB64(payload), ...plainProof(session, payload) }
      await httpPostJson(baseUrl, path, body, { timeoutMs })
      return { ok: true }
    } catch (error) {
      return refusal(error)
    }
  }

  return {
    claimUsername: (username: string) => write('/v1/username/claim', username),
    renameUsername: (username: string) => write('/v1/username/rename', username),
    releaseUsername: (timeoutMs?: number) => write('/v1/username/release', '', timeoutMs),

    async searchIdentity(keyword: string): Promise<NameCard[]> {
      const reply = await httpPostJson(baseUrl, '/v1/search', { q: keyword })
      return asList(asRecord(reply).results).map(toCard)
    },

    async resolveIdentity(usernameOrDid: string): Promise<NameCard | null> {
      const text = usernameOrDid.trim()
      const question = isValidDid(text)
        ? { did: text }
        : { username: text.replace(/^@/, '').toLowerCase() }
      try {
        const card = toCard(await httpPostJson(baseUrl, '/v1/resolve', question))
        return card.did ? card : null
      } catch {
        return null
      }
    },
  }
}
