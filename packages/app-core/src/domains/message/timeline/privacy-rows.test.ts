import { createHash } from 'node:crypto'
import { describe, expect, it } from 'vitest'
import type { ChatMessage } from './message.ts'
import {
  ambiguousPrivacyAnchor,
  privacyMessageRowId,
  privacyReadReference,
} from './privacy-rows.ts'

const ANCHOR = `${'ab'.repeat(32)}:7`
const sha256 = (text: string) => createHash('sha256').update(text).digest('hex')
const row = (more: Partial<ChatMessage> = {}): ChatMessage => ({
  id: ANCHOR,
  fromMe: false,
  text: '你好',
  ts: 1,
  ...more,
})

it.each([
  ['nothing', undefined, ANCHOR],
  ['a placeholder', row({ text: '', undecryptable: true }), ANCHOR],
  ['the same text', row(), ANCHOR],
  ['the same text, edited', row({ text: 'x', edits: [{ text: '你好', ts: 1 }] }), ANCHOR],
  ['another text', row({ text: 'x' }), `${ANCHOR}~${sha256('你好')}`],
])('names a message by its number, where %s stands', (_, holder, id) => {
  expect(privacyMessageRowId(ANCHOR, '你好', holder)).toBe(id)
})

it('knows numbers under which several messages stand', () => {
  const second = row({ id: `${ANCHOR}~${sha256('x')}` })
  const group = { id: 'c1', did: '', unread: 0, messages: [row(), second] }
  expect(ambiguousPrivacyAnchor({ ...group, kind: 'privacy' }, ANCHOR)).toBe(true)
  expect(ambiguousPrivacyAnchor({ ...group, kind: 'group' }, ANCHOR)).toBe(false)
  expect(ambiguousPrivacyAnchor({ ...group, kind: 'privacy', messages: [row()] }, ANCHOR)).toBe(
    false,
  )
})

describe('the reference to a message that was read', () => {
  const reference = sha256(`${ANCHOR}\0你好`)

  it.each([
    ['is made of number and text', row(), reference],
    [
      'stays when the text is edited',
      row({ text: 'x', edits: [{ text: '你好', ts: 1 }] }),
      reference,
    ],
    ['is the same for a second text', row({ id: `${ANCHOR}~00` }), reference],
    ['is missing for a placeholder', row({ undecryptable: true }), undefined],
    ['is missing for a meeting', row({ meeting: {} }), undefined],
    ['is missing without a key', row({ id: 'm1-1' }), undefined],
    [
      'is missing with a number that nobody writes',
      row({ id: ANCHOR.replace(':7', ':07') }),
      undefined,
    ],
  ])('%s', (_, message, expected) => {
    expect(privacyReadReference(message)).toBe(expected)
  })
})
