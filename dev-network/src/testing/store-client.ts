import { signPayload } from '@quorl/crypto-app-sdk'
import { signedBytes } from '../http/signed-bytes.ts'
import { base64, didBytes, fromHex } from '../lib/bytes.ts'
import type { Json } from '../lib/json.ts'
import type { PhoneAccount } from '../state.ts'

export interface Reply {
  readonly status: number
  readonly body: Json
}

/** Sends requests as they are, whatever is wrong with them. */
export async function post(base: string, path: string, body: Json): Promise<Reply> {
  const response = await fetch(base + path, { method: 'POST', body: JSON.stringify(body) })
  return { status: response.status, body: (await response.json()) as Json }
}

export const wire = (did: string): string => base64(didBytes(did))

/** The body with the proof of the account's phone for this layout. */
export function signedBody(
  { did, signer, grant }: PhoneAccount,
  layout: string,
  fields: Json,
): Json {
  const body = {
    ...fields,
    grant: {
      signerPub: base64(signer.publicKey),
      did: wire(did),
      sigAcctIk: base64(fromHex(grant.sigAcctIK)),
    },
  }
  return { ...body, sigSigner: base64(signPayload(signer, signedBytes(layout, body))) }
}
