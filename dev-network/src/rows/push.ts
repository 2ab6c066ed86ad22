/*
 * Gives out the public push key and keeps what devices register for pushes. Tokens are signed for
 * by an account and stored on it by device; binds are signed by the key they name and stored in
 * the shared state, with no account involved.
 */
import { signed, signedByKey } from '../http/proofs.ts'
import type { Row } from '../http/rows.ts'
import { base64 } from '../lib/bytes.ts'
import { bytesAt, hexAt, recordAt } from '../lib/fields.ts'

/**
 * Thirty days: 30 × 24 × 3,600,000 is 2,592,000,000 milliseconds.
 */
const KEY_LIFE_MS = 30 * 24 * 3600_000

/** Nobody is woken here, but what devices register for it is checked and kept. */
export const pushRows: readonly Row[] = [
  {
    path: '/v1/push/key/get',
    home: 'ownerDid',
    // The end is counted from each call, so it moves on with the clock while the key stays the
    // same.
    answer: ({ state, now }) => ({
      keyId: 1,
      pubkey: base64(state.pushKey.publicKey),
      notAfter: String(now + KEY_LIFE_MS),
    }),
  },
  signed({
    path: '/v1/push/token/put',
    signs: 'push-token-put:v1 ownerDid entry.deviceId entry.ver timestamp',
    own: 'ownerDid',
    once: true,
    handle({ account: { pushTokens }, body }) {
      const entry = recordAt(body, 'entry')
      const device = hexAt(entry, 'deviceId', 16)
      // An entry with neither token takes the device off the account.
      if (entry.encToken || entry.encVoipToken) pushTokens.set(device, entry)
      else pushTokens.delete(device)
      return {}
    },
  }),
  signedByKey({
    path: '/v1/push/bind/put',
    home: 'bind.groupAddr',
    signs: 'push-bind-put:v1 bind.groupAddr bind.signPub bind.devTag bind.ver',
    proof: 'sigSigner',
    once: true,
    // The key comes from the bind itself, so the signature shows only that the sender holds it.
    find: (call) => ({ ...call, key: bytesAt(call.body, 'bind.signPub', 32) }),
    handle({ state, body }) {
      const bind = recordAt(body, 'bind')
      // A later bind for the same group address and device tag replaces the earlier one.
      state.pushBinds.set(`${hexAt(bind, 'groupAddr')}|${hexAt(bind, 'devTag')}`, bind)
      return {}
    },
  }),
]
