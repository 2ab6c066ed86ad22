/*
 * Holds one table of sample requests, a row per channel, and runs a single test body over it. A
 * row pairs the channel's parser with requests it must hand back equal to what went in and with
 * requests it must throw on, using the row's error code. The helpers at the top build payloads
 * that are valid but for the part a row changes. A new rule is therefore covered by another value
 * in a row, not by another test.
 */
import { expect, it } from 'vitest'
import { parseAccountsRequest } from './accounts/index.ts'
import { parseChatRequest, parseMessagesRequest } from './chat/index.ts'
import {
  parseContactBannerRequest,
  parseContactListRequest,
  parseContactLookupRequest,
  parseContactProfileRequest,
} from './contacts/index.ts'
import { parseConversationsRequest } from './conversations/index.ts'
import {
  parseGroupChatRequest,
  parseGroupCreateRequest,
  parseGroupInfoRequest,
  parseGroupInviteRequest,
  parseGroupJoinRequest,
  parseGroupMediaRequest,
  parseGroupMembersRequest,
  parseGroupNotesRequest,
} from './groups/index.ts'
import { type Channel, parseRequest, parseWindowRequest } from './index.ts'
import { parseExternalLoginRequest, parsePairLoginRequest } from './login/index.ts'
import { parseFileRequest } from './media/index.ts'
import { parseMyProfileRequest } from './profile/index.ts'

/**
 * The form with a prefix and 32 hex digits matters to the application channel, which refuses
 * 'did:vorlink:00'. The chat-files channel is looser: it takes 512 times 'x' as an account and
 * refuses 513.
 */
const account = 'did:vq:0123456789abcdef0123456789abcdef'
/**
 * Rows spread this and change one field, since channels differ on the generation. A generation of
 * -1 is taken when a chat is opened but refused by accounts and by a paste in chat-files. The
 * application channel refuses 1.5 and 2 ** 53, which is one above the largest safe integer.
 */
const session = { account, generation: 3 }
/**
 * Whether a null account will do depends on the request, not just on the channel. Opening
 * group-info or my-profile takes it, opening a chat or group-members does not. In the accounts
 * area getSnapshot and the command confirm take it, while switch is refused.
 */
const signedOut = { account: null, generation: 3 }
/**
 * Serves whole as an input and spread into a command or a larger input. For group-media it is
 * refused as it stands and taken once a threadHandle is added.
 */
const scope = { session, conversationId: 'c1' }
/**
 * Limits are tested in pairs, the longest text taken and one more refused, such as 256 and 257 for
 * a conversationId. Length is counted in UTF-16 units: 129 emoji are 258 units, so they fail as a
 * chat handle where 256 times 'x' passes. A leading NUL counts too, which makes the set-text
 * sample 1 + 499,999 = 500,000, just at its limit.
 */
const long = (length: number) => 'x'.repeat(length)
/**
 * The same item fills each place, so a list of 1000 ids taken by select or add-members also shows
 * that repeated ids are no ground for refusal. Without fill the array would have holes instead of
 * strings.
 */
const listOf = (length: number, item: unknown = 'x') => Array(length).fill(item)
/**
 * Keeps the envelope valid, so that a refusal comes down to the command inside. The parameter is a
 * plain object type because many samples are malformed on purpose. The accounts channel has an
 * envelope of another shape, with operation and area, and its rows spell that out by hand.
 */
const execute = (command: object) => ({
  op: 'execute',
  handle: 'h',
  input: { requestId: 'r', command },
})
/** For forms that have a picture. */
const AVATARS = [
  { op: 'catalog', handle: 'h' },
  { op: 'pick', handle: 'h' },
  { op: 'release', handle: 'h', grant: 'g' },
]
/**
 * Rows put their own keys after the spread, so that a later version or id replaces the one given
 * here. The id shows that letters, digits, underscore and hyphen pass, while 'a.b' and an id of
 * 101 characters are refused.
 */
const app = { version: 1, id: 'a_1-B', connection: 'c' }
const group = (text: string, ...spans: [number, number][]) =>
  execute({
    action: 'set-group-text',
    text,
    mentions: spans.map(([start, end]) => ({ key: 'k', start, end })),
  })

interface Requests {
  /**
   * Has to return the request itself, not a yes or no, and has to throw at once when it refuses. A
   * rejected promise would not be caught by the test.
   */
  readonly parse: (raw: unknown) => unknown
  /**
   * Left out where the parser throws ERR_IPC_ARGUMENT. The contact rows name ERR_ARGUMENT instead.
   * A parser that refuses rightly but with the other code fails the test.
   */
  readonly code?: string
  /**
   * Each must come back deeply equal, so a parser that drops, trims or fills in a field fails
   * here. A key added with the value undefined would go unnoticed, because toEqual ignores those.
   */
  readonly taken: readonly unknown[]
  /**
   * Give each sample a single fault. One with two faults would still be refused after one of the
   * two rules was lost, and the test would stay green.
   */
  readonly refused: readonly unknown[]
}

/**
 * The key type asks for a row for each channel, so a new channel does not pass the type check
 * until it has samples. Refusals include names that plain objects inherit, 'toString' as an
 * operation and 'constructor' as an action, which a careless lookup in a table of rules would
 * find. The three picture requests are spread into taken for group-create and group-info, and into
 * refused for group forms without a picture. A surplus key is refused even if harmless, such as
 * language when a chat is opened, though group-chat takes that very key.
 */
const REQUESTS: Readonly<Record<Channel, Requests>> = {
  application: {
    parse: parseRequest,
    taken: [
      { ...app, operation: 'connect' },
      { ...app, operation: 'getSnapshot', session: signedOut },
      { ...app, operation: 'getConversation', session, conversationId: long(256) },
    ],
    refused: [
      { ...app, operation: 'connect', session },
      { ...app, operation: 'getSnapshot' },
      { ...app, operation: 'getSnapshot', session, conversationId: 'c1' },
      { ...app, operation: 'getConversation', session, conversationId: long(257) },
      { ...app, operation: 'connect', version: 2 },
      { ...app, operation: 'connect', id: long(101) },
      { ...app, operation: 'connect', id: 'a.b' },
      { ...app, operation: 'getSnapshot', session: { ...session, more: 1 } },
      { ...app, operation: 'getSnapshot', session: { ...session, generation: 2 ** 53 } },
      { ...app, operation: 'getSnapshot', session: { ...session, generation: 1.5 } },
      { ...app, operation: 'getSnapshot', session: { ...session, account: 'did:vorlink:00' } },
      { ...app, operation: 'toString' },
      [],
      null,
      'connect',
    ],
  },
  window: {
    parse: parseWindowRequest,
    taken: [{ operation: 'minimize' }, { operation: 'setMaximized', value: false }],
    refused: [
      { operation: 'minimize', value: true },
      { operation: 'setMaximized' },
      { operation: 'setMaximized', value: 1 },
    ],
  },
  chat: {
    parse: parseChatRequest,
    taken: [
      { op: 'open', scope: { ...scope, session: { ...session, generation: -1 } } },
      { op: 'close', handle: long(256) },
      execute({ action: 'set-text', text: `\0${long(499_999)}` }),
      execute({ action: 'select', messageIds: listOf(1000) }),
      execute({ action: 'submit-forward', targetIds: [] }),
      execute({ action: 'seek', positionMs: 0 }),
      execute({ action: 'set-reaction', messageId: 'm', emoji: long(64), selected: true }),
      { op: 'targets', handle: 'h', input: { source: 'recent', query: '', cursor: null } },
    ],
    refused: [
      { op: 'open', scope, language: 'en' },
      { op: 'open', scope: { ...scope, session: signedOut } },
      { op: 'close', handle: '' },
      { op: 'close', handle: 'h\0' },
      { op: 'close', handle: '😀'.repeat(129) },
      { op: 'close', handle: null },
      { op: 'open-mentions', handle: 'h' },
      { ...execute({ action: 'submit-composer' }), more: 1 },
      execute({ action: 'submit-composer', text: 'hi' }),
      execute({ action: 'set-text', text: long(500_001) }),
      execute({ action: 'set-caption', text: 'a\0' }),
      execute({ action: 'select', messageIds: listOf(1001) }),
      execute({ action: 'select', messageIds: ['m', 1] }),
      execute({ action: 'seek', positionMs: -1 }),
      execute({ action: 'download', assetId: 'a', intent: 'steal' }),
      execute({ action: 'clear-focus', focusId: 'f' }),
      execute({ action: 'constructor' }),
      { op: 'targets', handle: 'h', input: { source: 'recent', query: '', cursor: '' } },
    ],
  },
  'group-chat': {
    parse: parseGroupChatRequest,
    taken: [
      { op: 'open', scope },
      { op: 'open', scope, language: '' },
      { op: 'candidates', handle: 'h', lease: 'l', input: { query: '', cursor: null } },
      execute({ action: 'set-text', text: '' }),
      group(''),
      group('@bob', [0, 4], [0, 1]),
    ],
    refused: [
      { op: 'open', scope, language: long(129) },
      { op: 'candidates', handle: 'h', input: { query: '', cursor: null } },
      group('@bob', [1, 1]),
      group('@bob', [0, 5]),
      group('@', [0, 1], [0, 1]),
    ],
  },
  'group-create': {
    parse: parseGroupCreateRequest,
    taken: [
      { op: 'open', input: { session, kind: 'group' } },
      { op: 'open', input: { session: signedOut, kind: 'privacy' } },
      ...AVATARS,
      execute({ action: 'set-avatar', avatar: { kind: 'default' } }),
      execute({ action: 'search-contacts', query: long(4096) }),
    ],
    refused: [
      { op: 'open', input: { session, kind: 'channel' } },
      { op: 'open', input: { session, kind: 'group', conversationId: 'c1' } },
      { op: 'release', handle: 'h' },
      execute({ action: 'set-avatar', avatar: { kind: 'builtin', id: 'mood-01', grant: 'g' } }),
      execute({ action: 'select-contact', contactId: 'c' }),
      execute({ action: 'search-contacts', query: long(4097) }),
      execute({ action: 'submit', retry: true }),
    ],
  },
  'group-info': {
    parse: parseGroupInfoRequest,
    taken: [
      { op: 'open', input: { session: signedOut, conversationId: 'c1' } },
      ...AVATARS,
      execute({ action: 'set-confirm-join', value: false }),
    ],
    refused: [
      { op: 'open', input: scope, handle: 'h' },
      execute({ action: 'set-muted', value: 1 }),
      execute({ action: 'set-avatar', avatar: null }),
    ],
  },
  'group-join': {
    parse: parseGroupJoinRequest,
    taken: [
      {
        op: 'open',
        input: { session, source: { kind: 'invite-card', conversationId: 'c1', messageId: 'm' } },
      },
      execute({ action: 'set-message', message: long(40) }),
    ],
    refused: [
      {
        op: 'open',
        input: {
          session: signedOut,
          source: { kind: 'invite-card', conversationId: 'c1', messageId: 'm' },
        },
      },
      { op: 'open', input: { session, source: { kind: 'invite-card', conversationId: 'c1' } } },
      {
        op: 'open',
        input: { session, source: { kind: 'link', conversationId: 'c1', messageId: 'm' } },
      },
      ...AVATARS,
      execute({ action: 'set-message', message: long(41) }),
    ],
  },
  'group-members': {
    parse: parseGroupMembersRequest,
    taken: [
      { op: 'open', input: scope },
      { op: 'open', input: { ...scope, view: 'requests' } },
      { op: 'addCandidates', handle: 'h', input: { query: '', cursor: null } },
      execute({ action: 'add-members', contactIds: listOf(1000) }),
      execute({ action: 'mute-members', duration: '12h', memberKeys: ['k'] }),
    ],
    refused: [
      { op: 'open', input: { ...scope, session: signedOut } },
      { op: 'open', input: { ...scope, view: 'roster' } },
      ...AVATARS,
      { op: 'addCandidates', handle: 'h', input: { query: '', cursor: '' } },
      { op: 'muteCandidates', handle: 'h', input: { query: '' } },
      execute({ action: 'add-members', contactIds: [] }),
      execute({ action: 'add-members', contactIds: listOf(1001) }),
      execute({ action: 'mute-members', duration: '30m', memberKeys: ['k'] }),
      execute({ action: 'approve' }),
    ],
  },
  'group-notes': {
    parse: parseGroupNotesRequest,
    taken: [
      { op: 'open', input: scope },
      execute({ action: 'set-draft', text: long(500) }),
      execute({ action: 'mark-read', refreshRequestId: 'r', bannerId: 'b' }),
    ],
    refused: [
      { op: 'open', input: { ...scope, session: signedOut } },
      ...AVATARS,
      execute({ action: 'set-draft', text: long(501) }),
      execute({ action: 'begin-edit', target: 'name' }),
      execute({ action: 'mark-read', bannerId: 'b' }),
    ],
  },
  'group-media': {
    parse: parseGroupMediaRequest,
    taken: [
      { op: 'open', input: { ...scope, threadHandle: 'h' } },
      { op: 'retryThumbnail', handle: 'h', key: 'k' },
    ],
    refused: [
      { op: 'open', input: scope },
      ...AVATARS,
      { op: 'retryThumbnail', handle: 'h', key: 'k', url: 'u' },
      execute({ action: 'set-tab', tab: 'voice' }),
    ],
  },
  'group-invite': {
    parse: parseGroupInviteRequest,
    taken: [
      { op: 'open', input: scope },
      { op: 'targets', handle: 'h', input: { source: 'contacts', query: '', cursor: null } },
      execute({ action: 'set-expiry-draft', expiry: { kind: 'days', days: 30 } }),
      execute({ action: 'set-expiry-draft', expiry: { kind: 'permanent' } }),
    ],
    refused: [
      { op: 'open', input: { ...scope, session: signedOut } },
      ...AVATARS,
      ...[0, 1.5, 31].map((days) =>
        execute({ action: 'set-expiry-draft', expiry: { kind: 'days', days } }),
      ),
      execute({ action: 'set-expiry-draft', expiry: { kind: 'permanent', days: 7 } }),
      execute({ action: 'submit-forward', targetIds: [] }),
    ],
  },
  messages: {
    parse: parseMessagesRequest,
    taken: [
      { operation: 'open', conversationId: long(256) },
      { operation: 'setVisibleConversation', conversationId: null },
      { operation: 'setVisibleConversation', conversationId: 'c1', session },
      { operation: 'sendText', handle: 'h', text: '', requestId: 'r' },
    ],
    refused: [
      { operation: 'open', conversationId: long(257) },
      { operation: 'open', conversationId: null },
      { operation: 'open', conversationId: 'c1', session },
      { operation: 'getSnapshot', handle: long(129) },
    ],
  },
  conversations: {
    parse: parseConversationsRequest,
    taken: [
      { operation: 'perform', command: { ...scope, action: 'hide' } },
      { operation: 'perform', command: { ...scope, action: 'set-pinned', value: false } },
    ],
    refused: [
      { operation: 'perform', command: { ...scope, action: 'hide', value: true } },
      { operation: 'perform', command: { ...scope, action: 'set-pinned' } },
      { operation: 'perform', command: { ...scope, action: 'hide', session: signedOut } },
      { operation: 'perform' },
    ],
  },
  'chat-files': {
    parse: parseFileRequest,
    taken: [
      { operation: 'captureDrop', paths: listOf(256, long(32_768)) },
      { operation: 'copyText', session, text: long(1_000_000) },
      { operation: 'paste', session: { account: long(512), generation: 0 } },
    ],
    refused: [
      { operation: 'captureDrop', paths: [] },
      { operation: 'captureDrop', paths: listOf(257) },
      { operation: 'captureDrop', paths: ['/tmp/a\0'] },
      { operation: 'captureDrop', paths: ['/tmp/a'], session },
      { operation: 'paste', session: { account: long(513), generation: 0 } },
      { operation: 'paste', session: { ...session, generation: -1 } },
      { operation: 'openLink', session, url: '' },
    ],
  },
  'pair-login': {
    parse: parsePairLoginRequest,
    taken: [{ operation: 'start' }, { operation: 'refresh', attemptId: long(64) }],
    refused: [
      { operation: 'start', attemptId: 'a' },
      { operation: 'refresh' },
      { operation: 'refresh', attemptId: long(65) },
    ],
  },
  'external-login': {
    parse: parseExternalLoginRequest,
    taken: [
      { operation: 'start', channel: 'apple' },
      { operation: 'submitPassword', attemptId: 'a', password: long(9999) },
    ],
    refused: [
      { operation: 'start', channel: 'phone' },
      { operation: 'submitPassword', attemptId: 'a', password: '' },
      { operation: 'getSnapshot', attemptId: 'a' },
    ],
  },
  accounts: {
    parse: parseAccountsRequest,
    taken: [
      { area: 'accounts', session: signedOut, request: { operation: 'getSnapshot' } },
      {
        area: 'accounts',
        session: signedOut,
        request: { operation: 'execute', requestId: 'r', command: { action: 'confirm' } },
      },
      { area: 'pair', session, request: { operation: 'start' } },
      { area: 'external', session, target: 't', request: { operation: 'getSnapshot' } },
    ],
    refused: [
      { area: 'pair', session: signedOut, request: { operation: 'start' } },
      {
        area: 'accounts',
        session: signedOut,
        request: {
          operation: 'execute',
          requestId: 'r',
          command: { action: 'switch', identityId: 'i' },
        },
      },
      { area: 'accounts', session, target: 't', request: { operation: 'getSnapshot' } },
      { area: 'pair', session, request: { operation: 'submitPassword' } },
      {
        area: 'accounts',
        session: { ...session, generation: -1 },
        request: { operation: 'getSnapshot' },
      },
    ],
  },
  'my-profile': {
    parse: parseMyProfileRequest,
    taken: [
      { op: 'open', input: { session: signedOut } },
      { op: 'saveCardQr', handle: 'h' },
      execute({ action: 'set-avatar', avatar: { kind: 'builtin', id: 'animals-01' } }),
    ],
    refused: [
      { op: 'saveCardQr', handle: 'h', path: '/tmp' },
      execute({ action: 'set-avatar', avatar: { kind: 'default' } }),
      execute({ action: 'set-avatar', avatar: { kind: 'local' } }),
      execute({ action: 'set-nickname', value: long(4097) }),
    ],
  },
  'contact-list': {
    parse: parseContactListRequest,
    code: 'ERR_ARGUMENT',
    taken: [{ op: 'open', input: { session: signedOut } }],
    refused: [{ op: 'open', input: scope }, execute({ action: 'set-sort', sort: 'newest' })],
  },
  'contact-lookup': {
    parse: parseContactLookupRequest,
    code: 'ERR_ARGUMENT',
    taken: [execute({ action: 'submit', query: '' })],
    refused: [...AVATARS, execute({ action: 'submit' })],
  },
  'contact-profile': {
    parse: parseContactProfileRequest,
    code: 'ERR_ARGUMENT',
    taken: [
      { op: 'open', input: { session, target: { kind: 'contact', contactId: 'c' } } },
      execute({ action: 'set-remark', remark: long(1000) }),
    ],
    refused: [
      { op: 'open', input: { session, target: { kind: 'group-member', conversationId: 'c' } } },
      { op: 'pick', handle: 'h' },
    ],
  },
  'contact-banner': {
    parse: parseContactBannerRequest,
    code: 'ERR_ARGUMENT',
    taken: [execute({ action: 'dismiss' })],
    refused: [execute({ action: 'dismiss', value: true }), execute({ action: 'refresh' })],
  },
}

// Each entry is a pair of channel and row. The channel fills the %s in the title, so a failure
// names its channel, and the body has no further use for it.
it.each(Object.entries(REQUESTS))('takes just what may be asked: %s', (_, requests) => {
  const { parse, code = 'ERR_IPC_ARGUMENT', taken, refused } = requests
  // Folds both outcomes into one value: what the parser returned, or the code of what it threw. An
  // error without a code, such as a TypeError from reading a field of null, gives undefined and so
  // does not pass for a proper refusal.
  const answer = (request: unknown) => {
    try {
      return parse(request)
    } catch (error) {
      return (error as { code?: string }).code
    }
  }

  // A request that is wrongly refused shows up as its error code in the place where the request
  // should be, so the diff points at the sample.
  expect(taken.map(answer)).toEqual(taken)
  // Keeps the samples that were let through or refused with another code. Comparing that list with
  // an empty one makes the failure print the very requests at fault, where a plain count would
  // not. If a seek to -1 were let through, that command would be listed.
  expect(refused.filter((request) => answer(request) !== code)).toEqual([])
})
