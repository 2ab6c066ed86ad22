/*
 * Sends a group key through a real ratchet session and opens it on the other side, first intact
 * and then with one thing wrong at a time. Three keys take part: the account key signs the grant,
 * the grant names the signer key, and the signer key signs the payload. Messages that fail must
 * still move the receiving session on.
 */
import { describe, expect, it } from 'vitest'
import { signGrant, signPayload } from '../identity/index.ts'
import {
  bytesToHex,
  bytesToUtf8,
  ed25519PublicKey,
  hexToBytes,
  utf8ToBytes,
} from '../primitives/index.ts'
import { initRatchet, ratchetDecrypt, ratchetEncrypt } from '../sessions/index.ts'
import { failure } from '../testing/failure.ts'
import { openGroupKeyDist, sealGroupKeyDist } from './index.ts'

const keyPair = (byte: number) => {
  const secretKey = new Uint8Array(32).fill(byte)
  return { secretKey, publicKey: ed25519PublicKey(secretKey) }
}
const signerKey = keyPair(0x11)
const account = keyPair(0x12)
const accountIkPub = bytesToHex(account.publicKey)

const dist = {
  groupId: '0123456789abcdef0123456789abcdef',
  keyEpoch: 3,
  groupKey: new Uint8Array(32).fill(0x21),
  issuedBy: 'did:vq:abababababababababababababababab',
}
/**
 * Written out in full because the signature covers these exact bytes: another order of fields or a
 * space would break it.
 */
const payload = `{"groupId":"0123456789abcdef0123456789abcdef","keyEpoch":3,"groupKey":"2121212121212121212121212121212121212121212121212121212121212121","issuedBy":"did:vq:abababababababababababababababab"}`

// The signatures come from Python's cryptography package.
const message = {
  payload: bytesToHex(utf8ToBytes(payload)),
  sigOwner:
    '661c44d6fad5e1950c459c83d80c82bdafb526054edafe1f75757c858766166754e6e3f8f5be1c146165453759' +
    '454d5906b3bd342ab53311f8376232162a5004',
  grant: {
    signerPub: bytesToHex(signerKey.publicKey),
    did: dist.issuedBy,
    sigAcctIK:
      '5927bd01d804767b106544c3fd5c76b33d21b20b434a05007f42234e0dbc64ac446545350241e954d18ce99ec5' +
      '7e62e76215b09089ccff3200d8d73812b3d202',
  },
}

/**
 * New sessions for each test, since encrypting and decrypting change them.
 */
function sessions() {
  const sk = new Uint8Array(32)
  const selfDh = {
    secretKey: new Uint8Array(32).fill(0x33),
    publicKey: hexToBytes('7b0d47d93427f8311160781c7c733fd89f88970aef490d8aa0ee19a4cb8a1b14'),
  }
  return {
    owner: initRatchet({ role: 'initiator', sk, peerDhPub: selfDh.publicKey }),
    member: initRatchet({ role: 'responder', sk, selfDh }),
  }
}

it('hands a group key to a member, under the signature of the owner', () => {
  const { owner, member } = sessions()

  const sent = sealGroupKeyDist(owner, dist, signerKey, message.grant)
  // Decrypts with a copy, because a session that has read the message could not read it again
  // below.
  const read = bytesToUtf8(ratchetDecrypt(structuredClone(member), sent.header, sent.ct))

  expect(read).toBe(JSON.stringify(message))
  expect(openGroupKeyDist(member, sent.header, sent.ct, accountIkPub)).toEqual({
    ...dist,
    ownerAccountIkPub: accountIkPub,
  })
})

it('hands out no key of another length', () => {
  const { owner } = sessions()
  const short = { ...dist, groupKey: new Uint8Array(31) }
  expect(() => sealGroupKeyDist(owner, short, signerKey, message.grant)).toThrow(
    failure('INVALID_INPUT'),
  )
})

describe('a group key that cannot be trusted', () => {
  // Signs a bad payload correctly, so that it gets past the signature check and fails in the
  // parsing behind it.
  const signed = (text: string) => {
    const bytes = utf8ToBytes(text)
    const sigOwner = signPayload(signerKey, utf8ToBytes(`groupkeydist:v1:${text}`))
    return { ...message, payload: bytesToHex(bytes), sigOwner: bytesToHex(sigOwner) }
  }
  // Signed by the signer key itself and not by the account, so it does not lead back to the owner.
  const stranger = signGrant(signerKey, message.grant.signerPub, dist.issuedBy)
  // A valid grant from the right account for another DID: just the comparison with issuedBy can
  // refuse it.
  const otherDid = signGrant(account, message.grant.signerPub, 'did:vq:other')

  // The rows follow the order of the checks in openGroupKeyDist. The code is the same for all of
  // them, so the reason is matched in the message, to show that the intended check refused and not
  // an earlier one. Removing the digits 21 leaves 62, which is valid hex for 31 bytes.
  it.each([
    ['no JSON', 'key', '反序列化失败'],
    ['nothing in it', {}, '缺少 payload'],
    ['no grant', { ...message, grant: null }, 'grant 结构非法'],
    ['the grant of another account', { ...message, grant: stranger }, '未链回群主'],
    ['a payload that is not hex', { ...message, payload: 'key' }, '非法 hex'],
    ['another payload', { ...message, payload: '00' }, 'sig_owner'],
    ['a payload that is not JSON', signed('key'), 'payload 反序列化失败'],
    ['no epoch', signed(payload.replace('keyEpoch', 'epoch')), '字段缺失'],
    ['half an epoch', signed(payload.replace(':3', ':3.5')), '非负整数'],
    ['a key that is not hex', signed(payload.replace('"21', '"xy')), 'groupKey 非法 hex'],
    ['a short key', signed(payload.replace('"21', '"')), '长度非 32'],
    ['another issuer', { ...message, grant: otherDid }, 'issuedBy'],
  ])('has %s', (_, sent, reason) => {
    const { owner, member } = sessions()
    // Text goes out as it is, so that the first row is not JSON; JSON.stringify would have put
    // quotes around it.
    const text = typeof sent === 'string' ? sent : JSON.stringify(sent)
    const { header, ct } = ratchetEncrypt(owner, utf8ToBytes(text))

    const open = () => openGroupKeyDist(member, header, ct, accountIkPub)
    expect(open).toThrow(
      expect.objectContaining({
        code: 'GROUP_KEY_DIST_INVALID',
        message: expect.stringContaining(reason),
      }),
    )
    // The message was counted as received although the key in it was refused.
    expect(member.nr).toBe(1)
  })
})
