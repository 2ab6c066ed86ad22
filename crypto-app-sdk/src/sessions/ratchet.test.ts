/*
 * Checks the ratchet in two ways: against ciphertexts and keys with fixed values, and by letting
 * two fresh sessions talk to each other. A message is a plain value that passes from `send` to
 * `text`, so a test delays, reorders or loses it just by choosing when to hand it over. Both
 * helpers change the session in place, so the order of the calls is the scenario, and moving one
 * changes the counters that later expectations rest on.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import {
  bytesToHex,
  bytesToUtf8,
  hexToBytes,
  randomBytes,
  utf8ToBytes,
} from '../primitives/index.ts'
import { failure } from '../testing/failure.ts'
import { MAX_SKIP, type RatchetMessage, ratchetDecrypt, ratchetEncrypt } from './ratchet.ts'
import { nextChainKey } from './ratchet-keys.ts'
import { initRatchet, type RatchetSession, roomOfMissing } from './ratchet-session.ts'

/**
 * Opens and accepts in one go: success moves the session or uses up a kept key, while a throw
 * comes before `accept` and changes nothing.
 */
const text = (session: RatchetSession, { header, ct }: RatchetMessage) =>
  bytesToUtf8(ratchetDecrypt(session, header, ct))

const send = (session: RatchetSession, words: string) => ratchetEncrypt(session, utf8ToBytes(words))

/**
 * Bob's starting ratchet pair. Alice starts from the public half, so both halves must belong
 * together or the two root keys differ.
 */
const selfDh = {
  secretKey: new Uint8Array(32).fill(4),
  publicKey: hexToBytes('ac01b2209e86354fb853237b5de0f4fab13c7fcbf433a61c019369617fecf10b'),
}

// The other side of these conversations was computed with libsodium.
describe('a session with another implementation', () => {
  const first = '31d4ab6aceec961137917037936e60716fac573afe94d9da84a8020448dfc112'
  const second = 'f77ff4b10788bfdca62ca0bb160d427cf5762d85f2b5cad6807ec9c3febbde09'
  const messages = [
    'a26e54ef751b322a8d0e9eacf49145dbc992fef22d141be556',
    '40279bba73072a7562088a5862a50fcd80e53c8217b7988355',
    'd8ef73c1d6ea4ac4fe6cc7af1408f496d2c518a04282352298',
  ].map((ct, n) => ({ header: { dhPub: first, pn: 0, n }, ct: hexToBytes(ct) }))

  it('opens its messages in any order', () => {
    // The same secret that the X3DH test expects for its handshake with a one-time prekey.
    const sk = hexToBytes('3416305393ce387076df07c62fcc862b0ee1a3f003c20964e91df80acb9a8809')
    const session = initRatchet({ role: 'responder', sk, selfDh })

    // Message 2 comes first, so the chain is walked from 0 and the keys of 0 and 1 are put aside.
    expect(text(session, messages[2])).toBe('message 2')
    // The map holds message keys, not chain keys, in the order in which they were passed.
    expect([...session.skipped].map(([place, key]) => [place, bytesToHex(key)])).toEqual([
      [`${first}:0`, '55d2bad5356714b731289e81122b5fdf0e04d7510ea0b635623d091cf6f5ddb7'],
      [`${first}:1`, '82f612da8596804e2793bc6d528906f84ba60c52ebab322748dddd7e89e7601a'],
    ])
    expect([text(session, messages[0]), text(session, messages[1])]).toEqual([
      'message 0',
      'message 1',
    ])
    expect(session.skipped.size).toBe(0)
  })

  it('follows its turn, and keeps the keys of what has not come', () => {
    // A session in mid-conversation: three messages of the peer's chain have come and seven were
    // sent. The random `cks` has no influence, because the turn replaces it before anything is
    // sent.
    const session: RatchetSession = {
      dhs: {
        secretKey: new Uint8Array(32).fill(9),
        publicKey: hexToBytes('57db4b359f23ae5e146e4e2512056704722506348c150c14753d0c933d04d421'),
      },
      dhr: first,
      rk: hexToBytes('b065c58a1e438cc685a7262b4d04fdce86a472638b4a69d662fe891f6da177f8'),
      cks: randomBytes(32),
      ckr: hexToBytes('9d28f8c2b066e24fc28f0b26bbe960582a1efbf734ef81e75be1bc2f509dbefc'),
      ns: 7,
      nr: 3,
      pn: 0,
      skipped: new Map(),
    }
    const ct = hexToBytes('05c6ce4b9c7bb235109f4ff1380b58179ce682ff6c2262e8e5967bc0b022')

    // `pn` 5 against `nr` 3 leaves messages 3 and 4 of the old chain open, and `n` 1 leaves
    // message 0 of the new one.
    expect(text(session, { header: { dhPub: second, pn: 5, n: 1 }, ct })).toBe('after the turn')
    expect([...session.skipped].map(([place, key]) => [place, bytesToHex(key)])).toEqual([
      [`${first}:3`, '97b750e818cbd163fa53ed16c3e6c870e06d108775aaa05fa9e2d4789827b0d5'],
      [`${first}:4`, '542dc9c25421b5e51edc7fccea97551bdcb96ed2de9b1483a387929a5afc5b22'],
      [`${second}:0`, 'fe89b2c9b6ea0359c38b299294a27248a36afb7178a9a7abf4828fd9c0658fb8'],
    ])
    // The seven messages sent become `pn`, and `nr` is 2 because message 1 was the last one
    // opened. `rk` and `cks` can't be compared with fixed values, as they depend on the key pair
    // generated during the turn.
    expect(session).toMatchObject({ dhr: second, ns: 0, nr: 2, pn: 7 })
    // The fallback only satisfies the type: a null chain would still fail the comparison.
    expect(bytesToHex(session.ckr ?? selfDh.publicKey)).toBe(
      'bc1b6ce55470f204b3746632a3218e59ff235a47215d3c3819196372492321ed',
    )
  })
})

describe('two sessions', () => {
  let alice: RatchetSession
  let bob: RatchetSession

  beforeEach(() => {
    const sk = randomBytes(32)
    alice = initRatchet({ role: 'initiator', sk, peerDhPub: selfDh.publicKey })
    bob = initRatchet({ role: 'responder', sk, selfDh })
  })

  it('talk in turns, and late messages still open', () => {
    expect(() => send(bob, 'too early')).toThrow(failure('INVALID_INPUT'))
    const late = [send(alice, 'late 0'), send(alice, 'late 1')]
    // This is number 2 of Alice's chain, so Bob keeps keys for 0 and 1.
    text(bob, send(alice, 'hello'))
    const reply = send(bob, 'hi')
    expect(reply.header.pn).toBe(0)
    text(alice, reply)
    const turned = send(alice, 'how are you')

    // Alice's first chain had three messages, the two late ones and the greeting, hence `pn` 3.
    expect(turned.header).toMatchObject({ pn: 3, n: 0 })
    expect(text(bob, turned)).toBe('how are you')
    // Kept keys are filed under the old ratchet key, so they outlive Bob's turn to the new chain.
    expect(late.map((message) => text(bob, message))).toEqual(['late 0', 'late 1'])
  })

  it('have no chain to receive on before the first reply', () => {
    const message = send(alice, 'back to the sender')
    // Alice starts with this key as `dhr`, so the header counts as no turn and leads to her
    // receiving chain, which is still null.
    const header = { ...message.header, dhPub: bytesToHex(selfDh.publicKey) }
    expect(() => text(alice, { ...message, header })).toThrow('接收链未建立。')
  })

  /** Messages that nobody will ever see. */
  function lose(session: RatchetSession, count: number): void {
    // Steps the chain as sending would, but encrypts nothing. The key and `ns` must advance
    // together, or later headers would name the wrong key.
    for (let i = 0; i < count && session.cks; i++) session.cks = nextChainKey(session.cks)
    session.ns += count
  }

  it('bridge a gap of some weeks, not of more', () => {
    text(bob, send(alice, 'first'))
    // Bob's `nr` is 1 and Alice's `ns` becomes 25001. The next message has n = 25001, exactly 1 +
    // `MAX_SKIP`, and the one after it is a step too far.
    lose(alice, MAX_SKIP)
    const reachable = send(alice, 'reachable')
    const beyond = send(alice, 'beyond')

    expect(() => text(bob, beyond)).toThrow(`跳过的消息数超过上限 ${MAX_SKIP}。`)
    expect(text(bob, reachable)).toBe('reachable')
    // Opening the reachable message moved `nr` to 25002, so the same message that was refused is
    // now next in line.
    expect(text(bob, beyond)).toBe('beyond')
  })

  it.each<[string, (n: number) => number]>([
    ['the newest first', (n) => -n],
    ['one chat after another', (n) => n % 7],
    ['chats of long talks one after another', (n) => Math.floor(n / 100) % 7],
  ])('open each message of a long absence once: %s', (_, order) => {
    text(bob, send(alice, 'hello'))
    text(alice, send(bob, 'hi'))
    const write = (count: number) => Array.from({ length: count }, (_, n) => send(alice, `${n}`))
    // More than the 1000 messages that may have keys of their own, so the live message after them
    // makes Bob record a gap instead.
    const missed = write(1200)
    text(bob, send(alice, 'came live'))
    text(alice, send(bob, 'here for a moment'))
    // Alice has turned since, so these belong to another chain and the arrival order mixes two
    // chains.
    missed.push(...write(1200))

    // Sorts positions, not messages; equal ranks keep the sending order. With `n % 7` the order is
    // 0, 7, 14 and so on, then 1, 8, 15.
    const arriving = [...missed.keys()].sort((a, b) => order(a) - order(b) || a - b)
    for (const at of arriving) {
      text(bob, missed[at])
      if (at % 100 === 0) {
        expect(() => text(bob, missed[at])).toThrow(failure('DECRYPT_FAILED'))
      }
    }
    // The gaps are an empty list rather than undefined, because gaps were recorded and then filled
    // up.
    expect([bob.skipped.size, bob.gaps]).toEqual([0, []])
  })

  it('forget the oldest messages once too many are missing', () => {
    const lost: RatchetMessage[] = []
    for (let turn = 0; turn <= 501; turn++) {
      // With the message lost below, this makes 1000 missing in turn 0, which just fit as single
      // keys. Each later turn misses one more and has to record a gap.
      if (turn === 0) lose(alice, 999)
      lost.push(send(alice, `${turn}`))
      text(bob, send(alice, 'next'))
      text(alice, send(bob, 'turn'))
    }
    // 501 gaps at two keys each plus 1000 single keys would take 2002, so the oldest gap has given
    // way.
    expect(() => text(bob, lost[1])).toThrow()
    expect([2, 501].map((turn) => text(bob, lost[turn]))).toEqual(['2', '501'])
    expect(text(bob, send(alice, 'still there'))).toBe('still there')
    expect(roomOfMissing(bob)).toBeLessThan(2001)
  })

  it.each<[string, (message: RatchetMessage) => RatchetMessage]>([
    ['a flipped bit', ({ header, ct }) => ({ header, ct: ct.with(0, ct[0] ^ 1) })],
    ['a cut ciphertext', ({ header, ct }) => ({ header, ct: ct.subarray(0, 10) })],
    ['no ciphertext', ({ header }) => ({ header, ct: new Uint8Array() })],
    ['another number', ({ header, ct }) => ({ header: { ...header, n: header.n + 1 }, ct })],
    ['a huge number', ({ header, ct }) => ({ header: { ...header, n: 0xffffffff }, ct })],
    ['a huge previous chain', ({ header, ct }) => ({ header: { ...header, pn: 0xffffffff }, ct })],
    [
      'a ratchet key that is no hex',
      ({ header, ct }) => ({ header: { ...header, dhPub: 'x' }, ct }),
    ],
    [
      'a ratchet key of low order',
      ({ ct }) => ({ header: { dhPub: '00'.repeat(32), pn: 0, n: 0 }, ct }),
    ],
  ])('stay as they are after a message with %s', (_, damage) => {
    text(bob, send(alice, 'hello'))
    text(alice, send(bob, 'hi'))
    const skipped = send(alice, 'skipped')
    text(bob, send(alice, 'last'))
    text(alice, send(bob, 'another turn'))
    const turned = send(alice, 'turned')
    // A deep copy, since the session's map and key pair could otherwise change along with it.
    const before = structuredClone(bob)

    // The two take different paths: `skipped` finds a kept key, `turned` starts a new chain. A
    // huge `pn` thus fails as authenticated data for the first, and at the skip limit for the
    // second.
    for (const message of [skipped, turned]) {
      expect(() => text(bob, damage(message))).toThrow()
      expect(bob).toEqual(before)
    }
    expect([skipped, turned].map((message) => text(bob, message))).toEqual(['skipped', 'turned'])
    // Its kept key is gone and its ratchet key is no longer the current one, so it is tried as a
    // new turn, whose key doesn't fit.
    expect(() => text(bob, skipped)).toThrow(failure('DECRYPT_FAILED'))
  })
})
