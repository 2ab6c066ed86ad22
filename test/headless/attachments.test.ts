import { randomBytes, randomUUID } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { parseMedia } from '@quorl/app-core/domains/message'
import { expect, it, vi } from 'vitest'
import { temporaryDirectory } from '../../packages/persistence/src/testing/database.ts'
import { aliceAndBob, eventually, restart } from './chats.ts'
import type { Desk } from './desk.ts'

vi.setConfig({ testTimeout: 60_000 })

function attachmentsOf(desk: Desk) {
  const { attachmentMedia } = desk.data()
  if (attachmentMedia) return attachmentMedia
  throw new Error('the account keeps no files')
}

/** What the newest message of the only conversation brings. */
function newestMedia(desk: Desk) {
  const [{ messages }] = desk.core().messages.snapshot()
  const frame = parseMedia(messages.at(-1)?.text ?? '')
  if (frame) return frame
  throw new Error('the newest message brings no media')
}

it('brings a file to somebody else, and both open it again without a network', async () => {
  const { net, alice, bob } = await aliceAndBob()
  const bytes = randomBytes(9 * 1024 * 1024)
  const path = join(temporaryDirectory(), 'report')
  writeFileSync(path, bytes)
  const { did } = alice
  const { stage, mediaUpload, pendingSources } = attachmentsOf(alice.desk)
  const uri = await stage({ id: randomUUID(), bytes: bytes.length, sendAs: 'file' }, { path })
  const text = await mediaUpload.prepareFileFrame(uri, { name: 'report' })
  alice.desk.core().messages.sendMessage(alice.chat.conversationId, text)
  const item = await eventually(() => newestMedia(bob.desk))
  await attachmentsOf(bob.desk).obtain(item, 'file')
  await pendingSources.archivePendingSources([uri], did, [newestMedia(alice.desk)], 'file')
  await pendingSources.removePendingSources([uri])

  await net.close()
  for (const { desk } of [alice, bob]) {
    const again = await restart(net, desk)
    const kept = attachmentsOf(again).cachedPath(newestMedia(again), 'file') ?? ''
    expect(readFileSync(kept).equals(bytes)).toBe(true)
  }
})
