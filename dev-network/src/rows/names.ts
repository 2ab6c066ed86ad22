/*
 * Keeps usernames and answers who holds one. Claim, rename and release all go through writeName,
 * which checks the grant, then the signature over the payload, and only then trusts what the
 * payload says. The map of names has lower-case keys and holds the owner with the name as written;
 * searching and resolving read it and answer with cards from cardOf. The two plain checks also
 * serve the row that presigns media.
 */
import { verifyPayloadSig } from '@quorl/crypto-app-sdk'
import { checkGrant, checkTime } from '../http/proofs.ts'
import type { Call, Row, SignedCall } from '../http/rows.ts'
import { didText, fromHex } from '../lib/bytes.ts'
import { bytesAt, recordAt, textAt } from '../lib/fields.ts'
import type { Json } from '../lib/json.ts'
import { decode, type Schema } from '../lib/protobuf.ts'
import { badRequest, Refusal } from '../lib/refusal.ts'
import type { State } from '../state.ts'

const USERNAME = {
  did: [1, 'bytes'],
  name: [2, 'text'],
  version: [3, 'long'],
} as const satisfies Schema

/** The grant as the services beside the store write it. */
export function checkPlainGrant(call: Call): SignedCall {
  // Only the grant is renamed for checkGrant. The signature stays in the body as sig_signer, where
  // checkPlainSignature reads it.
  const { signer_pub, did, sig_acct_ik } = recordAt(call.body, 'grant')
  return checkGrant({
    ...call,
    body: { ...call.body, grant: { signerPub: signer_pub, did, sigAcctIk: sig_acct_ik } },
  })
}

export function checkPlainSignature({ signerPub, body }: SignedCall, signed: Uint8Array): void {
  if (!verifyPayloadSig(signerPub, signed, bytesAt(body, 'sig_signer'))) {
    throw new Refusal(401, 'ERR_SIGNATURE_INVALID', 'another signature is due')
  }
}

/**
 * The map is keyed by name, so this walks through it. Since writeName leaves an account at most
 * one name, the first match will do.
 */
export function usernameOf({ names }: State, did: string): string | undefined {
  for (const entry of names.values()) if (entry.did === did) return entry.name
}

function readClaim(payload: Uint8Array) {
  try {
    return decode(USERNAME, payload)
  } catch (error) {
    // Turns a decoding failure into a refusal of the request.
    throw badRequest(`the payload is damaged: ${error}`)
  }
}

/** Claiming and renaming are the same here. Releasing writes the empty name. */
function writeName(call: Call, releases: boolean): Json {
  const signer = checkPlainGrant(call)
  const { state, body, now, did, account } = signer
  const payload = bytesAt(body, 'payload')
  checkPlainSignature(signer, payload)
  // Fields left out of the payload take empty values, so a payload without a name counts as one
  // with the empty name.
  const { did: owner = new Uint8Array(), name = '', version = 0n } = readClaim(payload)
  // Refuses both mismatches: a claim without a name and a release with one.
  if (releases !== (name === '')) throw badRequest('only a release has no name')
  if (didText(owner) !== did) throw new Refusal(403, 'ERR_FORBIDDEN', 'a name for another account')
  // The version is a time in milliseconds, so it is held against the clock as well as against the
  // last version. An equal version passes the second check.
  checkTime(Number(version), now)
  if (Number(version) < account.nameVersion) throw new Refusal(409, 'ERR_STALE_VERSION')

  const key = name.toLowerCase()
  // A name held by the same account is no conflict, so Ada can become ADA. This is the last check:
  // a refusal leaves the old name in place.
  if ((state.names.get(key)?.did ?? did) !== did) throw new Refusal(409, 'ERR_USERNAME_TAKEN')
  // The old name goes before the new one is set; the other way round, this loop would delete the
  // new entry too.
  for (const [known, entry] of state.names) if (entry.did === did) state.names.delete(known)
  if (name !== '') state.names.set(key, { did, name })
  account.nameVersion = Number(version)
  return {}
}

function cardOf(state: State, did: string): Json {
  const { nickname, avatarUrl } = state.accounts.get(did)?.profile ?? {}
  return { did, username: usernameOf(state, did), nickname, avatar_url: avatarUrl }
}

/**
 * The prefix is optional and letter case is ignored; didText then gives the one form that the
 * state is keyed by.
 */
const DID = /^(?:did:(?:vq|vorlink):)?([0-9a-f]{32})$/i

function readDid(text: string): string {
  const [, digits] = DID.exec(text) ?? []
  if (!digits) throw badRequest('no DID')
  return didText(fromHex(digits))
}

function resolve({ state, body }: Call): Json {
  // When the body has both, the did decides and the username is not read.
  const did =
    body.did === undefined
      ? state.names.get(textAt(body, 'username').toLowerCase())?.did
      : readDid(textAt(body, 'did'))
  if (did === undefined || !state.accounts.has(did)) {
    throw new Refusal(404, 'ERR_NOT_FOUND', 'nobody of that name')
  }
  return cardOf(state, did)
}

export const nameRows: readonly Row[] = [
  ...['claim', 'rename', 'release'].map((verb) => ({
    path: `/v1/username/${verb}`,
    errorRecord: true,
    answer: (call: Call) => writeName(call, verb === 'release'),
  })),
  {
    path: '/v1/search',
    errorRecord: true,
    answer({ state, body }) {
      const part = textAt(body, 'q').toLowerCase()
      // Every name contains the empty text, so an empty query is made to find nothing.
      const found = [...state.names].filter(([name]) => part !== '' && name.includes(part))
      return { results: found.map(([, { did }]) => cardOf(state, did)) }
    },
  },
  { path: '/v1/resolve', errorRecord: true, answer: resolve },
]
