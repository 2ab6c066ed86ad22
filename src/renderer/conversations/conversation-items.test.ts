/*
 * Checks what a row shows of its conversation, by running one fake entry at a time through
 * conversationListItems and comparing five values of the result.
 */
import { expect, it } from 'vitest'
import type { ConversationEntry } from '../../bridge/conversations/index.ts'
import { fakeEntry } from '../testing/fake-conversations.ts'
import { conversationListItems } from './conversation-items.ts'

/**
 * The time is built from local parts (month 2 is March), so that 07:05 is expected in whatever
 * time zone the tests run.
 */
const photo = {
  text: '照片',
  mediaType: 'image',
  timestamp: new Date(2026, 2, 1, 7, 5).getTime(),
  failed: false,
  receipt: 'read',
} as const
/**
 * Has a draft, a mention and a last message at once, to show which of them wins: the draft while
 * the conversation is closed, the other two while it is open.
 */
const group = { kind: 'group', mentionedMe: true, draftText: 'ok', preview: photo } as const

it.each<[string, Partial<ConversationEntry>, boolean, unknown[]]>([
  ['its last message', { preview: photo }, false, [undefined, '照片', 'image', true, '07:05']],
  ['its draft before all else', group, false, ['草稿：', 'ok', undefined, false, '07:05']],
  [
    'no draft that stands in the composer',
    group,
    true,
    ['[有人@我] ', '照片', 'image', true, '07:05'],
  ],
  ['nothing yet', {}, false, [undefined, '', undefined, false, '']],
  [
    'how many it has',
    { kind: 'privacy', privacyMemberCount: 12 },
    false,
    [undefined, '12 名成员', undefined, false, ''],
  ],
])('shows of a conversation %s', (_, entry, isOpen, shown) => {
  // Passing '1' opens the conversation only because that is the id of the fake entry, which no
  // case overrides.
  const [item] = conversationListItems([fakeEntry(entry)], 'zh-Hans', isOpen ? '1' : undefined)
  expect([
    item?.draftPrefix ?? item?.mentionPrefix,
    item?.preview,
    item?.previewMediaType,
    item?.read,
    item?.timeLabel,
  ]).toEqual(shown)
})
