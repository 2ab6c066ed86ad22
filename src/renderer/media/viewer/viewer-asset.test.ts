/*
 * Checks whom matchViewerAsset names as the sender of a picture, with and without an author on the
 * row.
 */
import { expect, it } from 'vitest'
import type { ThreadPage } from '../../chat/index.ts'
import { fakeMessage } from '../../testing/fake-chat.ts'
import { matchViewerAsset } from './viewer-asset.ts'

// An author wins over fromMe: the last two rows are the user's own, yet give the member's name and
// the code, not '我'.
it.each([
  ['韩梅梅', false, undefined],
  ['我', true, undefined],
  ['Alice', true, { kind: 'member', name: 'Alice', avatarUrl: '' }],
  ['A7K2', true, { kind: 'anonymous', code: 'A7K2', avatarUrl: '' }],
] as const)('says that a picture is from %s', (sender, fromMe, author) => {
  const asset = { id: 'a/0', name: 'photo.jpg', mime: 'image/jpeg', bytes: 1000 }
  const row = { ...fakeMessage({ fromMe, body: { kind: 'image', asset } }), author }
  const page = { header: { name: '韩梅梅' }, messages: { status: 'ready', value: [row] } }
  expect(matchViewerAsset(page as unknown as ThreadPage, 'a/0')).toMatchObject({
    asset: { sender },
  })
})
