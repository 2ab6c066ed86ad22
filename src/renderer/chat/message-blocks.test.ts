import { expect, it } from 'vitest'
import type { ChatMessageView } from '../../bridge/chat/index.ts'
import { fakeHistory, fakeMessage } from '../testing/fake-chat.ts'
import { intoBlocks } from './message-blocks.ts'

const history = fakeHistory(330)
const shown = history.slice(30)
const news = fakeMessage({ id: 'news' })

it.each<[string, ChatMessageView[], number]>([
  ['a new message', [...shown, news], 1],
  ['older ones', history, 1],
  ['a late one in between', shown.toSpliced(50, 0, news), 1],
  ['a new status', shown.with(50, { ...shown[50], status: 'read' }), 1],
  ['a deleted one', shown.toSpliced(40, 1), 1],
  ['one that moved to the end', [...shown.slice(1), shown[0]], 2],
])('leaves the other blocks alone after %s', (_, messages, changed) => {
  const before = intoBlocks(shown)
  const blocks = intoBlocks(messages, before)

  expect(blocks.flatMap((block) => block.rows)).toEqual(messages)
  expect(blocks.filter((block) => !before.includes(block))).toHaveLength(changed)
  expect(new Set(blocks.map(({ key }) => key)).size).toBe(blocks.length)
})

it('makes no more blocks than it must of a history that comes page by page', () => {
  let blocks = intoBlocks<ChatMessageView>([])
  for (let count = 30; count <= 300; count += 30) blocks = intoBlocks(history.slice(-count), blocks)
  expect(blocks.map(({ rows }) => rows.length)).toEqual([60, 60, 60, 60, 60])
})
