/*
 * Tests envelopes from sealing to opening, first against a bundle from another implementation,
 * then between sessions made here. Damaged bundles must be refused with the right message and
 * leave the receiving session as it was. The last group covers the bound on work: enough for
 * honest bundles with many wraps, yet soon reached by crafted ones.
 */
import { describe, expect, it } from 'vitest'
import { generateAccountIk, generateSignerKey, signGrant } from '../identity/index.ts'
import {
  bytesToHex,
  bytesToUtf8,
  hexToBytes,
  randomBytes,
  utf8ToBytes,
} from '../primitives/index.ts'
import { type Bundle, openEnvelope, sealEnvelope } from './envelope.ts'
import { initRatchet, type RatchetSession } from './ratchet-session.ts'

/**
 * Fixed, since the libsodium bundle is sealed for this key pair; `link` uses it again for its
 * sessions.
 */
const selfDh = {
  secretKey: new Uint8Array(32).fill(4),
  publicKey: hexToBytes('ac01b2209e86354fb853237b5de0f4fab13c7fcbf433a61c019369617fecf10b'),
}
const did = 'did:vq:0123456789abcdef0123456789abcdef'

it('opens an envelope that was made with libsodium', () => {
  const sk = hexToBytes('3416305393ce387076df07c62fcc862b0ee1a3f003c20964e91df80acb9a8809')
  const wrap = (dhPub: string, ct: string) => ({
    header: { dhPub, pn: 0, n: 0 },
    ct: hexToBytes(ct),
  })
  // Its two wraps carry different ratchet keys, so the session has to find its own by trying.
  const bundle: Bundle = {
    senderId: did,
    body: hexToBytes('dff8962d493d6b6800495993aa2cb835398f5dda91e1'),
    bodyNonce: new Uint8Array(24).fill(12),
    wraps: [
      wrap(
        '5855784cb3c8c796d84ac93e8f4a53dab0bb31e80960042cfa87f03a4293b308',
        'b56aed6061ec67c573be0ea6130632af77363a440918549fd123f82e0f73fdc9' +
          '1c2dcc72477ff50ef13d90001730bdc9',
      ),
      wrap(
        '31d4ab6aceec961137917037936e60716fac573afe94d9da84a8020448dfc112',
        'c4002c971f775c01b64df563cbb7aebeb2125cc7538579010326ba015a2f9e7e' +
          '56cef9668d2bdc9ae0ced61b7439dc05',
      ),
    ],
    sigSigner: hexToBytes(
      '116083e470da1574aa22eb8ccd9a45fb455e90f11301b8e4fd6448f2cbc7ef9c' +
        'ea8a46049404b7b27aa67994be158999ec36872785de7329475f2a32545f0a09',
    ),
    grant: {
      signerPub: '8139770ea87d175f56a35466c34c7ecccb8d8a91b4ee37a25df60f5b8fc9b394',
      did,
      sigAcctIK:
        '57acdfc8bc5cfeee27ca1deee510625c3cd055006d2cdb5f357446c7a85e26b7' +
        '18e5518b252f0179753590b4a718ba9a49c8766868ce1d5cdeeb07a104c5950d',
    },
  }
  const session = initRatchet({ role: 'responder', sk, selfDh })
  const accountIk = '8a88e3dd7409f195fd52db2d3cba5d72ca6709bf1d94121bf3748801b40f6f5c'
  expect(bytesToUtf8(openEnvelope(bundle, session, accountIk))).toBe('héllo')
})

const account = generateAccountIk()
const accountIk = bytesToHex(account.publicKey)
const signer = generateSignerKey()
const grant = signGrant(account, bytesToHex(signer.publicKey), did)
const plaintext = utf8ToBytes('hello')

/** The sender's session with a device, and that device's own. */
function link(): { ours: RatchetSession; theirs: RatchetSession } {
  // One secret for both ends stands in for the handshake that would otherwise agree on it.
  const sk = randomBytes(32)
  return {
    ours: initRatchet({ role: 'initiator', sk, peerDhPub: selfDh.publicKey }),
    theirs: initRatchet({ role: 'responder', sk, selfDh }),
  }
}

const seal = (...sessions: RatchetSession[]) => sealEnvelope(plaintext, sessions, signer, grant)

it('opens on each device that it was sealed for', () => {
  const links = Array.from({ length: 20 }, link)
  // The second round runs on sessions that the first has moved, so it also shows that both ends
  // stay in step.
  for (let round = 0; round < 2; round++) {
    const bundle = seal(...links.map(({ ours }) => ours))
    for (const { theirs } of links) {
      expect(openEnvelope(bundle, theirs, accountIk)).toEqual(plaintext)
    }
  }
  // Each session counts one message per envelope, however many other devices that envelope was
  // sealed for.
  expect(links.every(({ ours, theirs }) => ours.ns === 2 && theirs.nr === 2)).toBe(true)
  expect(() => seal()).toThrow('数字信封至少需要一台目标设备。')
})

const noWrap = '本设备在该 bundle 中无可解的 wrap。'

// Each row gives the fields to replace and the message to expect. A changed body, signature or
// grant is refused before any wrap is tried. The signature covers the body alone, so a changed
// nonce or sender passes it and fails only when the body is decrypted, which ends in the same
// message as a wrap that does not open.
it.each<[string, (bundle: Bundle) => Partial<Bundle>, string]>([
  [
    'an altered body',
    ({ body }) => ({ body: body.with(0, body[0] ^ 1) }),
    '发送方 sig_signer 校验失败。',
  ],
  [
    'a cut signature',
    ({ sigSigner }) => ({ sigSigner: sigSigner.subarray(1) }),
    '发送方 sig_signer 校验失败。',
  ],
  [
    'the grant of another account',
    () => ({ grant: signGrant(generateAccountIk(), grant.signerPub, did) }),
    'Grant 未链回该 account-IK。',
  ],
  ['another nonce', () => ({ bodyNonce: randomBytes(24) }), noWrap],
  ['a cut nonce', () => ({ bodyNonce: new Uint8Array() }), noWrap],
  ['another sender', () => ({ senderId: `${did}0` }), noWrap],
  ['no body', () => ({ body: new Uint8Array() }), '发送方 sig_signer 校验失败。'],
  [
    'a flipped bit in the wrap',
    ({ wraps: [{ header, ct }] }) => ({ wraps: [{ header, ct: ct.with(0, ct[0] ^ 1) }] }),
    noWrap,
  ],
  [
    'an empty wrap',
    ({ wraps: [{ header }] }) => ({ wraps: [{ header, ct: new Uint8Array() }] }),
    noWrap,
  ],
  [
    'a huge number in the wrap',
    ({ wraps: [{ header, ct }] }) => ({ wraps: [{ header: { ...header, n: 0xffffffff }, ct }] }),
    noWrap,
  ],
  ['no wraps', () => ({ wraps: [] }), noWrap],
  ['the wraps of others', () => ({ wraps: seal(link().ours).wraps }), noWrap],
  ['the wrap of another body', ({ wraps }) => ({ wraps, ...pick(seal(link().ours)) }), noWrap],
])('refuses %s and keeps the session', (_, damage, message) => {
  const { ours, theirs } = link()
  const bundle = seal(ours)
  // A deep copy, because a shallow one would share its byte arrays with the session and hide
  // changes made in place.
  const before = structuredClone(theirs)

  expect(() => openEnvelope({ ...bundle, ...damage(bundle) }, theirs, accountIk)).toThrow(
    expect.objectContaining({ code: 'INVALID_INPUT', message }),
  )
  // Matters most where the wrap opens but the body does not, as with another nonce: the session
  // may move only through `accept`.
  expect(theirs).toEqual(before)
  // The refused message stays unopened, so this one also shows that the session can pass over a
  // gap.
  expect(openEnvelope(seal(ours), theirs, accountIk)).toEqual(plaintext)
})

/**
 * The table above can use this constant before its definition, because its callbacks run only once
 * the tests do.
 */
const pick = ({ body, bodyNonce, sigSigner }: Bundle) => ({ body, bodyNonce, sigSigner })

describe('the work for one envelope', () => {
  const { ours, theirs } = link()
  const bundle = seal(ours)
  const [own] = bundle.wraps
  // Joins our ciphertext to the ratchet key of an unrelated session, so the wrap cannot open here;
  // `n` sets how far along its chain it claims to be.
  const foreign = (n: number) => ({ ...own, header: { ...seal(link().ours).wraps[0].header, n } })

  it.each([
    ['hundreds of devices', 500, 10],
    ['devices that talk much', 5, 20_000],
  ])('is enough for a person with %s', (_, devices, n) => {
    // Our own wrap stands last, so it opens only if the ones before it do not use up the steps.
    const wraps = [...Array(devices).fill(foreign(n)), own]
    // Opens on a copy, as `theirs` serves the other row and the tests below.
    expect(openEnvelope({ ...bundle, wraps }, structuredClone(theirs), accountIk)).toEqual(
      plaintext,
    )
  })

  // Without a bound, this takes more than half a minute.
  it('ends long before a crafted list of wraps does', () => {
    // At 30 steps for each wrap, before any chain steps, 10,000 would cost 300,000. The limit of
    // 50,000 ends the loop after at most 1,666.
    const wraps = Array(10_000).fill(foreign(1000))
    expect(() => openEnvelope({ ...bundle, wraps }, theirs, accountIk)).toThrow(noWrap)
  })

  it('counts a long body for each wrap that holds a key', () => {
    const long = sealEnvelope(new Uint8Array(1 << 20), [ours], signer, grant)
    // Our old wrap yields a key, but not the one for this body, so each copy costs a failed
    // decryption. A body of 2^20 bytes counts for some 350 steps, with the 30 for the wrap about
    // 380; 200 copies would need 76,000, so the limit comes before the wrap that fits.
    const wraps = [...Array(200).fill(own), ...long.wraps]
    expect(() => openEnvelope({ ...long, wraps }, theirs, accountIk)).toThrow(noWrap)
    // Without the copies the same envelope opens, so its length alone does not exhaust the limit.
    expect(openEnvelope(long, theirs, accountIk)).toHaveLength(1 << 20)
  })
})
