/*
 * Provides store ports that reach no network: each posting port ends in `answer`, which records
 * the body and gives the next scripted reply. The session has a freshly generated key pair, while
 * the DID and the clock are fixed.
 */
import { generateSignerKey } from '@quorl/crypto-app-sdk'
import { asHex, asRecord, bytesToHex, type JsonRecord } from '../../lib/index.ts'
import type { SigningSession, StorePorts } from '../store/index.ts'

export const OWN_DID = `did:vq:${'0a'.repeat(16)}`
export const NOW = 1_767_225_600_000

/** Stores that give these replies in turn, the last one from then on, and what they were sent. */
export function scriptedStore(...replies: (JsonRecord | Error)[]) {
  const bodies: JsonRecord[] = []
  const { secretKey, publicKey } = generateSignerKey()
  const signerPub = bytesToHex(publicKey)
  const session: SigningSession = {
    did: OWN_DID,
    deviceId: '0b'.repeat(16),
    signerSk: bytesToHex(secretKey),
    signerPub,
    grant: { signerPub, did: OWN_DID, sigAcctIK: '' },
  }

  async function answer(body: JsonRecord): Promise<JsonRecord> {
    // The index is taken before the body is recorded: with two replies, the third call gets min(2,
    // 1) = 1, the second reply. Without replies it is an empty record.
    const reply = replies[Math.min(bodies.length, replies.length - 1)] ?? {}
    // The JSON round trip keeps a snapshot without undefined members.
    bodies.push(asRecord(JSON.parse(JSON.stringify(body))))
    if (reply instanceof Error) throw reply
    return reply
  }

  const store: StorePorts = {
    requireSession: async () => session,
    accountKeyIn: async (_did, reply) => asHex(reply.accountIkPub),
    serverTimeNow: () => NOW,
    resolveStoreForDid: async () => '',
    resolveStoreForSession: async () => '',
    resolveStoreForBackupIndex: async () => '',
    postStore: (_tag, _base, _path, body) => answer(body),
    postSignedRead: (_tag, _base, _path, build) => answer(build()),
    postProto: (_base, _path, body) => answer(body),
    inBackgroundLane: (_base, task) => task(),
  }
  return { store, session, bodies }
}
