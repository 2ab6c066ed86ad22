import type { JsonRecord } from '../../lib/index.ts'
import type { Lanes } from '../http/index.ts'
import type { PostOptions, StoreTransport } from './transport.ts'

/** What the gateways read of a device session; keys and signatures are hex. */
export interface SigningSession {
  readonly did: string
  readonly deviceId: string
  readonly signerSk: string
  readonly signerPub: string
  readonly grant: { readonly signerPub: string; readonly did: string; readonly sigAcctIK: string }
}

/** What a gateway to the store stands on. */
export interface StorePorts {
  /** Fails while nobody is signed in, with this text if one is given. */
  requireSession(otherwise?: string): Promise<SigningSession>
  /**
   * The identity key that a store's answer gives the account, in hex; empty where it gives none. For
   * the signed-in account only the key that has let this device in counts: a false store's own key
   * would vouch for devices of its own, and they would be sent all that the account writes.
   */
  accountKeyIn(did: string, reply: JsonRecord): Promise<string>
  serverTimeNow(): number

  resolveStoreForDid(did: string): Promise<string>
  /** For the address of a one-to-one conversation or of a group. */
  resolveStoreForSession(address: Uint8Array): Promise<string>
  resolveStoreForBackupIndex(indexHex: string): Promise<string>

  /** The tag names the operation in the log. */
  postStore(
    tag: string,
    base: string,
    path: string,
    body: JsonRecord,
    options?: PostOptions,
  ): Promise<JsonRecord>
  /** `build` signs the request anew, for when the store refuses its time. */
  postSignedRead(
    tag: string,
    base: string,
    path: string,
    build: () => JsonRecord,
  ): Promise<JsonRecord>
  /** Without a line in the log for every answer. */
  postProto: StoreTransport['postProto']
  /** For reads that nobody waits for. */
  inBackgroundLane: Lanes
}
