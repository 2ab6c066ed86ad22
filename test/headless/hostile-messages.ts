/*
 * Produces a repeatable stream of odd chat messages from a seed and the ids of existing messages.
 * The returned function picks a kind of body with its usual type, builds a header that may carry
 * another type or strange times, and pairs the two. All the choices draw on one shared random
 * state, so their order is part of the result: the same seed, ids and number of earlier calls give
 * the same message.
 */
import { type Message, MSG_TYPE } from '@quorl/app-core/lib/proto'
import { encodeReceipt } from '../../packages/app-core/src/domains/message/chat/receipts/index.ts'
import { encodeEnvelope } from '../../packages/app-core/src/domains/message/chat/wire/index.ts'
import { bytesOf } from './attacker.ts'

export type Hostile = readonly [plaintext: string | Uint8Array, header: Partial<Message>]

/** The same numbers for the same seed. */
function createDice(seed: number) {
  let state = seed
  function below(limit: number): number {
    // `Math.imul` and `>>> 0` keep the state a whole number below 2 ** 32, so the result runs from
    // 0 to limit - 1. With seed 0 the first state is 1013904223, about 0.236 of the range, and
    // `below(10)` gives 2.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0
    return Math.floor((state / 2 ** 32) * limit)
  }
  return { below, pick: <T>(items: readonly T[]): T => items[below(items.length)] }
}

/**
 * Edges of number types: 2 ** 32 no longer fits 32 bits, and 8.64e15 + 1 is just past the last
 * time that a `Date` can hold.
 */
const NUMBERS = [0, 1, 0xffff, 2 ** 31, 2 ** 32, 8.64e15 + 1, Number.MAX_SAFE_INTEGER]
const TEXTS = [
  '',
  ' ',
  '\0',
  '__proto__',
  'constructor',
  'me',
  '<img src=x onerror=alert(1)>',
  "'); DROP TABLE message; --",
  '\u202eright to left',
  '../../etc/passwd',
  'https://example.org/',
  'w'.repeat(5000),
  '\n'.repeat(500),
]
/** As they stand in a frame: what no serialiser would write is among them. */
const VALUES = [
  ...[...TEXTS, ...NUMBERS, -1, 0.5, null, true, [], [null], [[]], {}].map((value) =>
    JSON.stringify(value),
  ),
  '1e999',
  '"\\ud800"',
  '{"toString":1,"valueOf":1}',
  '{"__proto__":{"polluted":1}}',
  `${'['.repeat(5000)}${']'.repeat(5000)}`,
]

const REF = { ck: 'k', nonce: 'n', sha256: 's', size: 1 }
const CHUNKS = {
  version: 2,
  size: 1,
  chunkSize: 8 * 2 ** 20,
  refs: [{ ck: `${'A'.repeat(43)}=`, nonce: 'A'.repeat(32), sha256: 'a'.repeat(64), size: 1 }],
}
const FILE = { mime: 'video/mp4', fileChunks: CHUNKS }
const DETAILS = { name: 'a', caption: 'c', w: 1, h: 1, durationMs: 1, thumbnail: REF }

/**
 * Sound bodies, before `damaged` spoils them. Three of the nine rows are media, so a third of the
 * frames are.
 */
const framesAbout = (id: string): readonly (readonly [tag: string, sound: object])[] => [
  ['reply', { t: 'text', q: { i: id, s: 'name', d: 'digest' } }],
  ['react', { t: id, e: '👍' }],
  ['ginv', { g: 'g', v: 1, n: 'name', c: 1, l: 'link', e: 1 }],
  ['dcard', { d: 'did', n: 'name' }],
  ['mention', { t: 'text', m: [{ d: 'did', s: 0, e: 1 }], a: true }],
  ['gsys', { t: 'text' }],
  ['media', { mediaType: 'voice', mime: 'a/b', ref: REF, durationMs: 1 }],
  ['media', { mediaType: 'image', mime: 'a/b', ref: REF, items: [{ mime: 'a/b', ref: REF }] }],
  ['media', { mediaType: 'file', ...FILE, ...DETAILS, items: [FILE, FILE] }],
]

/**
 * Makes what an account can seal and a relay lets pass, but no honest client writes. Edits,
 * reactions and receipts aim at the messages with these ids.
 */
export function createHostileMessages(seed: number, ids: readonly string[]) {
  const { below, pick } = createDice(seed)
  const noise = () => Uint8Array.from({ length: pick([0, 1, 17, 25, 300]) }, () => below(256))

  /** JSON in which some values, at any depth, are others. */
  function damaged(value: unknown, isRoot = true): string {
    // The entries of VALUES are JSON text already and go in raw; `1e999` would become `null` if it
    // were serialised here.
    if (below(isRoot ? 20 : 10) === 0) return pick(VALUES)
    // An array in a template joins its items with commas, which is just what JSON needs.
    if (Array.isArray(value)) return `[${value.map((item) => damaged(item, false))}]`
    if (typeof value !== 'object' || value === null) return JSON.stringify(value)
    return `{${Object.entries(value).map(([key, item]) => `"${key}":${damaged(item, false)}`)}}`
  }

  function frame(): string {
    const [tag, sound] = pick(framesAbout(pick(ids)))
    return `\0\0${tag}:${damaged(sound)}`
  }

  function mark() {
    // An id such as `b0b0:7` gives device `b0b0` and number 7. The list must not be empty: `pick`
    // would give undefined, and `split` would throw.
    const [deviceHex, seq] = pick(ids).split(':')
    return { deviceHex, seq: Number(seq) }
  }

  function edit(): Uint8Array {
    const { deviceHex, seq } = mark()
    return encodeEnvelope({
      msgType: MSG_TYPE.EDIT,
      anchorMsgId: { senderDeviceId: bytesOf(deviceHex), senderSeq: seq },
      bodyInline: pick([pick(TEXTS), frame()]),
      linkPreview: { url: pick(TEXTS), title: pick(TEXTS), w: pick(NUMBERS) },
    })
  }

  const reaction = () =>
    encodeEnvelope({
      msgType: MSG_TYPE.REACTION,
      reaction: {
        targetMsgId: Buffer.from(pick(ids)),
        reactorDid: Buffer.from('me'),
        emoji: pick(TEXTS),
        op: below(4),
      },
    })

  // `seq` comes after the spread, so a real device is named with a number that it may not have
  // used.
  const receipt = () => encodeReceipt([{ ...mark(), seq: pick(NUMBERS) }])

  const KINDS = [
    [frame, MSG_TYPE.MESSAGE],
    [frame, MSG_TYPE.MESSAGE],
    [() => pick(TEXTS), MSG_TYPE.MESSAGE],
    [edit, MSG_TYPE.EDIT],
    [reaction, MSG_TYPE.REACTION],
    [receipt, MSG_TYPE.READ],
    [noise, MSG_TYPE.ACCOUNT_SYNC],
  ] as const

  return (): Hostile => {
    const [body, ownType] = pick(KINDS)
    // One time in three the type is drawn from 0 to 33 and need not fit the body.
    const header: Partial<Message> = { messageType: below(3) === 0 ? below(34) : ownType }
    if (below(5) === 0) header.timestamp = pick(NUMBERS)
    if (below(5) === 0) header.hlc = { physicalTime: pick(NUMBERS), logicalCounter: 0xffff }
    return [below(10) === 0 ? noise() : body(), header]
  }
}
