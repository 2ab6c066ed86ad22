import { verifyPayloadSig } from '@quorl/crypto-app-sdk'
import { hex } from '../lib/bytes.ts'
import { bytesAt, didAt, hexAt, numberAt } from '../lib/fields.ts'
import type { Json } from '../lib/json.ts'
import { Refusal } from '../lib/refusal.ts'
import type { Account } from '../state.ts'
import type { Call, Row, SignedCall } from './rows.ts'
import { signedBytes } from './signed-bytes.ts'

/** How far a signed time may lie from the network's clock, either way. */
export const REPLAY_WINDOW_MS = 5 * 60_000

/** Clients answer these two codes with a check that may sign them out: nothing else gets them. */
const untrusted = (why: string): Refusal => new Refusal(401, 'ERR_GRANT_INVALID', why)
const revoked = (): Refusal => new Refusal(403, 'ERR_DID_REVOKED', 'the account is revoked')

export function checkTime(timestamp: number, now: number): void {
  if (Math.abs(now - timestamp) > REPLAY_WINDOW_MS) {
    throw new Refusal(401, 'ERR_REPLAY_SUSPECTED', `signed ${now - timestamp} ms ago`)
  }
}

export function accountOf({ state }: Call, did: string): Account {
  const account = state.accounts.get(did)
  if (!account) throw untrusted('no such account')
  if (account.revoked) throw revoked()
  return account
}

/** Who signs, as the account has granted it: a device that it lists and has not revoked. */
export function checkGrant(call: Call, newcomer = false): SignedCall {
  const did = didAt(call.body, 'grant.did')
  const account = accountOf(call, did)
  const signerPub = hexAt(call.body, 'grant.signerPub', 32)
  const grant = Buffer.from(`grant:v1:${signerPub}:${did}`)
  if (!verifyPayloadSig(hex(account.ik), grant, bytesAt(call.body, 'grant.sigAcctIk'))) {
    throw untrusted('the account did not sign this grant')
  }
  const device = [...account.devices.values()].find((one) => one.signerPub === signerPub)
  if (device ? device.revoked : !newcomer) throw untrusted('the device is not one of the account')
  return { ...call, did, account, signerPub }
}

/** The layout for `signedBytes`; a function where it depends on what the body asks for. */
type Layout = string | ((body: Json) => string)

const layoutFor = (signs: Layout, body: Json): string =>
  typeof signs === 'string' ? signs : signs(body)

export interface SignedRow extends Omit<Row, 'answer'> {
  /** The tag and the fields that are signed; a row without `timestamp` may be sent again for good. */
  readonly signs: Layout
  /** The field that must name the signer's own account. */
  readonly own?: string
  /** The device need not be published yet. */
  readonly newcomer?: boolean
  handle(call: SignedCall): Json
}

/** An operation that a device signs, with its account's grant beside it. */
export function signed({ signs, own, newcomer = false, handle, ...row }: SignedRow): Row {
  return {
    home: own,
    ...row,
    answer(call) {
      const { body } = call
      const signer = checkGrant(call, newcomer)
      const layout = layoutFor(signs, body)
      if (
        !verifyPayloadSig(signer.signerPub, signedBytes(layout, body), bytesAt(body, 'sigSigner'))
      ) {
        throw untrusted(`the signature is not over ${layout}`)
      }
      if (layout.includes(' timestamp')) checkTime(numberAt(body, 'timestamp'), call.now)
      if (own !== undefined && didAt(body, own) !== signer.did) {
        throw new Refusal(403, 'ERR_FORBIDDEN', `${own} is another account`)
      }
      return handle(signer)
    },
  }
}

export interface KeySignedRow<C extends Call> extends Omit<Row, 'answer'> {
  readonly signs: Layout
  /** Where the signature stands in the body. */
  readonly proof: 'sigAcctIk' | 'sigOwnerAnon' | 'anonSig' | 'sigSigner'
  /** Finds whose key it must be; what it finds on the way is there for the handler. */
  find(call: Call): C & { readonly key: Uint8Array }
  handle(call: C): Json
}

/** An operation that one known key signs, without a grant. */
export function signedByKey<C extends Call>(options: KeySignedRow<C>): Row {
  const { signs, proof, find, handle, ...row } = options
  return {
    ...row,
    answer(call) {
      const { body, now } = call
      const found = find(call)
      const layout = layoutFor(signs, body)
      if (!verifyPayloadSig(hex(found.key), signedBytes(layout, body), bytesAt(body, proof))) {
        throw new Refusal(401, 'ERR_SIGNATURE_INVALID', `${proof} is not over ${layout}`)
      }
      checkTime(numberAt(body, 'timestamp'), now)
      return handle(found)
    },
  }
}
