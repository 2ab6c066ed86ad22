import { asNumber, asRecord, type JsonRecord, parseJson } from '../../../lib/index.ts'

/**
 * A message travels as one text. Whatever else it is stands in a frame: two NUL characters, a tag,
 * a colon and a record.
 */
type Tag = 'reply' | 'react' | 'ginv' | 'dcard' | 'media'

const prefixOf = (tag: Tag): string => `\0\0${tag}:`

export const isFramed = (tag: Tag, text: string): boolean => text.startsWith(prefixOf(tag))

export const payloadOf = (tag: Tag, text: string): unknown =>
  isFramed(tag, text) ? parseJson(text.slice(prefixOf(tag).length)) : undefined

export const frame = (tag: Tag, payload: JsonRecord): string =>
  prefixOf(tag) + JSON.stringify(payload)

const textOr = (value: unknown, fallback: string): string =>
  typeof value === 'string' ? value : fallback

export interface Quote {
  /** The quoted row's. */
  readonly id: string
  readonly sender: string
  readonly digest: string
}

export const frameReply = (text: string, { id, sender, digest }: Quote): string =>
  frame('reply', { t: text, q: { i: id, s: sender, d: digest } })

export function parseReply(text: string): { text: string; quote: Quote } | null {
  const { t, q } = asRecord(payloadOf('reply', text))
  const { i: id, s, d } = asRecord(q)
  if (typeof t !== 'string' || typeof id !== 'string') return null
  return { text: t, quote: { id, sender: textOr(s, ''), digest: textOr(d, '') } }
}

/** Earlier builds react this way: without an emoji the reaction is taken back. */
export function parseReaction(text: string | undefined): { t: string; e: string } | null {
  const { t, e } = asRecord(payloadOf('react', text ?? ''))
  return typeof t === 'string' && typeof e === 'string' ? { t, e } : null
}

/** An invitation into a group, as a message carries it. */
export interface InviteCard {
  readonly gid: string
  readonly ver: number
  readonly name: string
  /** The members when it was sent. */
  readonly count: number
  /** Into a privacy group. */
  readonly link?: string
  readonly expiry?: number
}

export const frameInviteCard = ({ gid, ver, name, count, link, expiry }: InviteCard): string =>
  frame('ginv', { g: gid, v: ver, n: name, c: count, l: link || undefined, e: expiry || undefined })

export function parseInviteCard(text: string): InviteCard | null {
  const { g: gid, v, n, c, l: link, e: expiry } = asRecord(payloadOf('ginv', text))
  if (typeof gid !== 'string' || gid === '') return null
  return {
    gid,
    ver: asNumber(v),
    name: textOr(n, ''),
    count: asNumber(c),
    ...(typeof link === 'string' && link !== '' && { link }),
    // A number that JSON cannot hold reads as infinite.
    ...(typeof expiry === 'number' && Number.isFinite(expiry) && expiry > 0 && { expiry }),
  }
}

export interface ContactCard {
  readonly did: string
  readonly name?: string
}

export const frameContactCard = ({ did, name }: ContactCard): string =>
  frame('dcard', { d: did, n: name || undefined })

export function parseContactCard(text: string): ContactCard | null {
  const { d: did, n: name } = asRecord(payloadOf('dcard', text))
  if (typeof did !== 'string' || did === '') return null
  return { did, ...(typeof name === 'string' && name !== '' && { name }) }
}
