/*
 * Checks how one stored message row turns into what the page is given: a one-line summary with the
 * permitted actions, a body, reactions, a link preview and a quoted reply. Most cases build a row
 * from a few overrides, pass it through describeMessage or projectChatMessage and compare the
 * plain result. Frames are written as raw text that begins with two NUL characters and a tag, so
 * damaged payloads can be fed in directly. The last case goes through createMessageViews instead,
 * because it is about which records survive from one call to the next.
 */
import { searchableText } from '@quorl/app-core/domains/conversation'
import { type ChatMessage, frameReply } from '@quorl/app-core/domains/message'
import { describe, expect, it } from 'vitest'
import { createMessageNames } from '../../../account/data/message-names.ts'
import { createThreadParts } from '../../../start/thread-parts.ts'
import type { ChatFiles } from '../../media/index.ts'
import { describeMessage } from './message-content.ts'
import { projectChatMessage } from './message-view.ts'
import { createMessageViews } from './message-views.ts'
import type { ThreadPorts } from './thread-feature.ts'
import { directThread } from './thread-kind.ts'

const row = (more: Partial<ChatMessage> = {}): ChatMessage => ({
  id: 'd0:5',
  fromMe: false,
  text: 'hi',
  ts: 1,
  ...more,
})

const messageNames = createMessageNames()
/** All that they ask the thread for. */
const thread = {
  data: { messageNames },
  readConversation: () => ({ conversation: {} }),
} as ThreadPorts
const { bodies: parts } = createThreadParts({} as ChatFiles)
/**
 * The projectors are made once and shared, in the order of the keys of `parts`, which is the order
 * in which they are tried.
 */
const bodies = Object.values(parts).map((create) => create(thread))

/**
 * The author lookup answers undefined for every id, so no quoted message counts as loaded here.
 */
const viewOf = (more: Partial<ChatMessage>) =>
  projectChatMessage(row(more), bodies, () => undefined, messageNames.shownAs).view

/**
 * An empty `sha256` also empties the key and the nonce and makes the size 0, which stands for a
 * picture that is not uploaded. `frame` is spread last, so it may replace `mime` or `ref`.
 */
const media = (frame: object, sha256 = 'hash') => {
  const ref = { ck: sha256 && 'key', nonce: sha256 && 'nonce', sha256, size: sha256.length }
  return { text: `\0\0media:${JSON.stringify({ mime: 'a/b', ref, ...frame })}` }
}

const DELETE = ['delete-local']
const LOCAL = [...DELETE, 'reply', 'copy', 'forward', 'select']
const OUT = [...LOCAL, 'react']

// The columns are a title, the overrides of the row, the summary and the actions in their order.
// The path 'C:\\x/ a.pdf' comes down to 'a.pdf', while '../..' and a name with a line break leave
// no usable name and fall back to the general word. The kind 'toString' makes sure that a property
// which every object inherits is not taken for a known media type.
it.each<[string, Partial<ChatMessage>, string, string[]]>([
  ['a text', {}, 'hi', OUT],
  ['an own text', { fromMe: true }, 'hi', [...OUT, 'edit']],
  ['an own text that has not left', { fromMe: true, id: 'm1-1' }, 'hi', LOCAL],
  ['a notice', { system: true }, '', DELETE],
  ['a placeholder', { text: '', undecryptable: true }, '', DELETE],
  ['a frame of a later version', { text: '\0\0poll:{}' }, '', DELETE],
  ['a contact', { text: '\0\0dcard:{"d":"did:vq:ab"}' }, '[名片]', OUT],
  ['an invitation', { text: '\0\0ginv:{"g":"ab"}' }, '[群聊邀请]', OUT],
  ['an own picture', { ...media({ mediaType: 'image' }), fromMe: true }, '图片', OUT],
  ['a picture with words', media({ mediaType: 'image', caption: 'sea' }), 'sea', OUT],
  ['a picture that is not uploaded', media({ mediaType: 'image' }, ''), '图片', DELETE],
  ['a voice', media({ mediaType: 'voice', durationMs: 4600 }), '语音 5″', OUT],
  ['a file', media({ mediaType: 'file', name: 'C:\\x/ a.pdf' }), 'a.pdf', OUT],
  ['a file that is named as a folder', media({ mediaType: 'file', name: '../..' }), '文件', OUT],
  ['a file with a line break', media({ mediaType: 'file', name: 'a\nb' }), '文件', OUT],
  ['media of an unknown kind', media({ mediaType: 'toString' }), '', DELETE],
])('sums up %s', (_, more, summary, actions) => {
  expect(describeMessage(row(more))).toMatchObject({ summary, actions })
})

it.each([
  [{ text: '\0\0poll:{"secret":1}' }, 'unsupported'],
  [{ text: frameReply('a\0b', { id: 'm1', sender: '', digest: '' }) }, 'unsupported'],
  [{ text: '', undecryptable: true } as const, 'undecryptable'],
])('shows the page nothing of a frame: %j', (more, kind) => {
  // toEqual fails on any further field that has a value, so the raw text cannot travel along
  // beside the kind.
  expect(viewOf(more).body).toEqual({ kind })
})

const REF = { ck: 'key', nonce: 'nonce', sha256: 'hash', size: 5 }
const PIECE = { ck: `${'A'.repeat(43)}=`, nonce: 'A'.repeat(32), sha256: '0'.repeat(64), size: 5 }
/**
 * The sizes agree: 5 bytes in chunks of 5 make one piece, and that piece says 5 as well. Only the
 * field under test is then wrong.
 */
const VIDEO = {
  mediaType: 'video',
  mime: 'video/mp4',
  videoChunks: { version: 2, size: 5, chunkSize: 5, refs: [PIECE] },
}

// One message that cannot be shown would take the list of all conversations with it, for good.
it.each([
  ['media', { mediaType: 'file', mime: 'a/b', ref: REF, name: 'a', caption: '', thumbnail: REF }],
  ['media', { mediaType: 'voice', mime: 'a/b', ref: REF, durationMs: 1 }],
  ['media', { ...VIDEO, items: [{ mime: 'a/b', ref: REF }, VIDEO] }],
  ['reply', { t: 'a', q: { i: 'a', s: 'a', d: 'a' } }],
  ['ginv', { g: 'a', v: 1, n: 'a', c: 1, l: 'a', e: 1 }],
  ['dcard', { d: 'a', n: 'a' }],
  ['mention', { t: 'a @b', m: [{ d: 'ab', s: 2, e: 4 }] }],
])('shows a %s frame whatever a stranger has put into its fields', (tag, payload) => {
  // Valid JSON, but nested so deeply that code which walks it by recursion may run out of stack.
  const deep = '['.repeat(20_000) + ']'.repeat(20_000)
  const json = JSON.stringify(payload)
  // Finds each string or number that directly follows a colon, also in nested objects. The frame
  // {"d":"a","n":"a"} has two, and with five kinds of junk it yields ten texts, the first of them
  // {"d":null,"n":"a"}.
  const values = [...json.matchAll(/(?<=:)("[^"]*"|\d+)/g)]
  for (const { index, 0: value } of values) {
    // The object with its own `toString` and `valueOf` throws as soon as something converts it to
    // a string, since neither is a function.
    for (const junk of ['null', '7', '"x"', '{"toString":1,"valueOf":1}', deep]) {
      const text = `\0\0${tag}:${json.slice(0, index)}${junk}${json.slice(index + value.length)}`
      const words = [describeMessage(row({ text })).summary, searchableText(text)]
      expect(words).toEqual([expect.any(String), expect.any(String)])
      // Which body comes out does not matter here, only that projecting the row does not throw.
      expect(viewOf({ text }).id).toBe('d0:5')
    }
  }
})

it('counts each reactor once for an emoji, puts the offered ones first, and cuts a novel', () => {
  // Bob's 👍 and the two from 'me' make a count of 2, because repeats of one reactor are dropped,
  // and the empty entry makes no group.
  const reactions = { bob: ['🎉', '🔥', '👍', 'x'.repeat(80_000)], me: ['👍', '👍', ''] }
  expect(viewOf({ reactions }).reactions).toEqual([
    { emoji: '👍', count: 2, mine: true },
    { emoji: '🔥', count: 1, mine: false },
    { emoji: '🎉', count: 1, mine: false },
    { emoji: `${'x'.repeat(499)}…`, count: 1, mine: false },
  ])
})

// The address without a slash matches because parsing adds one. Only the first address of the text
// counts, so the second row gets no preview although the text does contain that page.
it.each([
  ['the page of the text', 'see https://a.example。', 'https://a.example', ' A ', true],
  ['another page', 'https://b.example https://a.example', 'https://a.example/', 'A', false],
  ['a page with a login', 'https://me@a.example', 'https://me@a.example/', 'A', false],
  ['no page', 'https://a.example', 'no address', 'A', false],
  ['nothing to say', 'https://a.example', 'https://a.example/', ' ', false],
])('previews only the page that the text names: %s', (_, text, url, title, isShown) => {
  expect(viewOf({ text, linkPreview: { url, title } }).linkPreview).toEqual(
    isShown ? { url: 'https://a.example/', title: 'A' } : undefined,
  )
})

it('cuts a preview that nobody would read', () => {
  const url = 'https://a.example/'
  const novel = 'x'.repeat(80_000)
  const { linkPreview } = viewOf({ text: url, linkPreview: { url, title: novel, desc: novel } })
  expect(JSON.stringify(linkPreview).length).toBeLessThan(2000)
})

describe('a reply', () => {
  const text = (digest: string) => frameReply('yes', { id: 'd0:5', sender: 'they', digest })

  it('with a damaged quote is a text', () => {
    const { body, reply } = viewOf({ text: text('a\0b') })
    // The NUL is in the quote, so only the quote is dropped; in the reply's own text it makes the
    // whole body unsupported, as tested above.
    expect([body, reply]).toEqual([{ kind: 'text', text: 'yes' }, undefined])
  })

  it('follows the message that it quotes, while all other records stay', () => {
    const views = createMessageViews(directThread, bodies, messageNames)
    const [quoted, other, reply] = [
      row(),
      row({ id: 'd0:6' }),
      row({ id: 'd0:7', text: text('hi') }),
    ]
    const show = (messages: ChatMessage[], name = 'Bob') =>
      views.show({
        conversation: { id: 'c1', did: '', unread: 0, messages },
        sessionId: 's1',
        name,
      })

    const before = show([other, reply])
    // The quoted row is not among the messages yet, so the author is the sender written in the
    // frame.
    expect(before[1].reply).toMatchObject({ author: 'they', available: false })
    const loaded = [quoted, other, reply]
    const after = show(loaded)
    expect(after[2].reply).toMatchObject({ author: 'Bob', available: true })
    // The array is new but the row object is the same, so its record moves from place 0 to place 1
    // unchanged.
    expect(after[1]).toBe(before[0])
    expect(show(loaded)).toBe(after)
    // The array is the same as before; the new name alone has to renew the reply.
    expect(show(loaded, 'Robert')[2].reply?.author).toBe('Robert')
  })
})
