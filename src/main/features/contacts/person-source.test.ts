import type { ChatMessage, Conversation } from '@quorl/app-core/domains/message'
import { expect, it } from 'vitest'
import { createMessageNames } from '../../account/data/message-names.ts'
import type { ContactsAccount } from './contacts-account.ts'
import { type ChatTarget, chatSource, type GroupPeople } from './person-source.ts'

const didOf = (digit: string): string => `did:vq:${digit.repeat(32)}`
const [OWNER, BOB, EVE] = [didOf('a'), didOf('b'), didOf('e')]

const row = (id: string, fields: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  fromMe: false,
  text: '',
  ts: 1,
  senderDid: BOB,
  ...fields,
})

const group: Conversation = {
  id: 'group',
  kind: 'group',
  did: '',
  groupId: 'c'.repeat(32),
  unread: 0,
  messages: [row('his'), row('mine', { fromMe: true }), row('notice', { system: true })],
}
const CONVERSATIONS: Conversation[] = [
  group,
  { ...group, id: 'hidden', groupId: 'd'.repeat(32) },
  { ...group, id: 'privacy', kind: 'privacy' },
  { id: 'chat', did: BOB, unread: 0, messages: [row('his')] },
]

/** An account with one group that it is a member of, and one that it has put away. */
function sourceOf(target: ChatTarget, members: Record<string, string> = {}) {
  const account = {
    owner: OWNER,
    messages: { getConversation: (id: string) => CONVERSATIONS.find((each) => each.id === id) },
    data: {
      messageNames: createMessageNames(),
      prefs: { isConvVisible: () => target.conversationId !== 'hidden' },
    },
  }
  const groups: GroupPeople = {
    requireGroup() {},
    resolveMember: (_, memberKey) => members[memberKey],
  }
  return chatSource(account as unknown as ContactsAccount, target, groups)
}

const author = (conversationId: string, messageId: string) =>
  ({ kind: 'message-author', conversationId, messageId }) as const

it.each([
  [author('group', 'his'), BOB],
  [author('group', 'mine'), 'ERR_CONTACT_SELF'],
  [author('group', 'notice'), 'ERR_CONTACT_NOT_FOUND'],
  [author('group', 'gone'), 'ERR_CONTACT_NOT_FOUND'],
  [author('nowhere', 'his'), 'ERR_CONTACT_NOT_FOUND'],
  [author('privacy', 'his'), 'ERR_FORBIDDEN'],
  [author('chat', 'his'), 'ERR_FORBIDDEN'],
  [author('hidden', 'his'), 'ERR_FORBIDDEN'],
  [{ kind: 'conversation', conversationId: 'chat' } as const, BOB],
  [{ kind: 'conversation', conversationId: 'group' } as const, 'ERR_FORBIDDEN'],
])('knows who is meant by %o: %s', (target, expected) => {
  const source = sourceOf(target)
  if (expected === BOB) expect(source()).toBe(BOB)
  else expect(source).toThrow(expected)
})

it('never turns into another member, and ends with the membership', () => {
  const members: Record<string, string> = { key: BOB }
  const target = { kind: 'group-member', conversationId: 'group', memberKey: 'key' } as const
  const source = sourceOf(target, members)
  expect(source()).toBe(BOB)
  members.key = EVE
  expect(source).toThrow('ERR_FORBIDDEN')
  delete members.key
  expect(source).toThrow('ERR_CONTACT_NOT_FOUND')
})
