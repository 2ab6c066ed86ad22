/*
 * Two tables of cases pin down when a conversation is listed and which words of a message body can
 * be searched. Each row holds a title, the input and the expected result, and one callback under
 * each table runs them all. Both functions are called directly, so no account or database is set
 * up.
 */
import { expect, it } from 'vitest'
import { type ChatMessage, frameReply } from '../../message/index.ts'
import { isListedInConversationList } from './listed.ts'
import { searchableText } from './searchable-text.ts'

const row: ChatMessage = { id: 'm1', fromMe: false, text: 'hi', ts: 1 }
const notice = (dev?: string): ChatMessage => ({
  ...row,
  system: true,
  order: dev === undefined ? undefined : { l: 1, c: 0, dev, seq: 1 },
})

// Order matters in the rule: hidden beats a draft, a draft beats emptiness, and older messages
// still to be loaded beat the look at notices. Device ids are compared in lower case, so a notice
// by AA counts as one of device aa.
it.each([
  ['an empty chat', 'direct', [], {}, false],
  ['an empty chat with a draft', 'direct', [], { draftText: 'hi' }, true],
  ['an empty chat with a draft of blanks', 'direct', [], { draftText: ' ' }, false],
  ['a hidden chat with a draft', 'direct', [row], { draftText: 'hi', visible: false }, false],
  ['a chat', undefined, [row], {}, true],
  ['a group with others’ notices', 'group', [notice('aa')], {}, false],
  ['a group with others’ notices and more', 'group', [notice('aa')], { hasMore: true }, true],
  [
    'a group with a notice of this device',
    'privacy',
    [notice('AA')],
    { localDeviceId: 'aa' },
    true,
  ],
  ['a group with a notice made here', 'group', [notice('~~')], {}, true],
  ['a group with a message', 'group', [notice('aa'), row], {}, true],
] as const)('decides whether to list %s', (_, kind, messages, context, listed) => {
  // The context goes into both arguments because hasMore is read from the conversation, but
  // visible, draftText and localDeviceId from the context. A row's own visible replaces the
  // default true.
  const conversation = { id: 'c1', did: '', kind, messages, unread: 0, ...context }
  expect(isListedInConversationList(conversation, { visible: true, ...context })).toBe(listed)
})

/**
 * Has neither caption nor name, so by itself it yields no words; the cases add what they need.
 */
const image = {
  mediaType: 'image',
  mime: 'image/png',
  ref: { ck: 'key', nonce: 'nonce', sha256: 'hash', size: 5 },
}

it.each([
  ['a text', ' hi ', 'hi'],
  ['a picture', `\0\0media:${JSON.stringify({ ...image, caption: ' sea ' })}`, 'sea'],
  [
    'a file',
    `\0\0media:${JSON.stringify({ ...image, name: 'a.png', caption: 'sea' })}`,
    'sea a.png',
  ],
  ['a picture without words', `\0\0media:${JSON.stringify(image)}`, ''],
  ['a contact', '\0\0dcard:{"d":"did:vq:ab","n":" Bob "}', 'Bob'],
  ['a contact without a name', '\0\0dcard:{"d":"did:vq:ab"}', ''],
  ['an invitation', '\0\0ginv:{"g":"ab","n":" Sea "}', 'Sea'],
  ['a reply', frameReply(' yes ', { id: 'm1', sender: 'Bob', digest: 'come?' }), 'yes'],
  ['a mention', '\0\0mention:{"t":" hi @Bob ","m":[{"d":"ab","s":3,"e":7}]}', 'hi @Bob'],
])('finds the words in %s', (_, body, words) => {
  expect(searchableText(body)).toBe(words)
})
