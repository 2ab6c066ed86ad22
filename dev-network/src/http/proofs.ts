import { verifyPayloadSig } from '@quorl/crypto-app-sdk'
import { hex } from '../lib/bytes.ts'
import { bytesAt, didAt, numberAt } from '../lib/fields.ts'
import { Refusal } from '../lib/refusal.ts'
import type { Account, Json } from '../state.ts'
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

function accountOf({ state }: Call, did: string): Account {
  const account = state.accounts.get(did)
  if (!account) throw untrusted('no such account')
  if (account.revoked) throw revoked()
  return account
}

/** Who signs, as the account has granted it: a device that it lists and has not revoked. */
function checkGrant(call: Call, newcomer: boolean): SignedCall {
  const did = didAt(call.body, 'grant.did')
  const account = accountOf(call, did)
  const signerPub = hex(bytesAt(call.body, 'grant.signerPub', 32))
  const grant = Buffer.from(`grant:v1:${signerPub}:${did}`)
  if (!verifyPayloadSig(hex(account.ik), grant, bytesAt(call.body, 'grant.sigAcctIk'))) {
    throw untrusted('the account did not sign this grant')
  }
  const device = [...account.devices.values()].find((one) => one.signerPub === signerPub)
  if (device ? device.revoked : !newcomer) throw untrusted('the device is not one of the account')
  return { ...call, did, account, signerPub }
}

export interface SignedRow extends Omit<Row, 'answer'> {
  /** The tag and the fields that are signed; a row without `timestamp` may be sent again for good. */
  readonly signs: string | ((body: Json) => string)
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
      const layout = typeof signs === 'string' ? signs : signs(body)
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

/** An operation that the account's own key signs, for the DID in the body. */
export function signedByAccount({ signs, handle, ...row }: SignedByAccountRow): Row {
  return {
    ...row,
    answer(call) {
      const { body } = call
      const account = accountOf(call, didAt(body, 'did'))
      if (
        !verifyPayloadSig(hex(account.ik), signedBytes(signs, body), bytesAt(body, 'sigAcctIk'))
      ) {
        throw untrusted(`the account's signature is not over ${signs}`)
      }
      checkTime(numberAt(body, 'timestamp'), call.now)
      return handle({ ...call, account })
    },
  }
}

interface SignedByAccountRow extends Omit<Row, 'answer'> {
  readonly signs: string
  handle(call: Call & { readonly account: Account }): Json
}
