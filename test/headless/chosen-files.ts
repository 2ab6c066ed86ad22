/*
 * Lets a test write files to a temporary folder and drop them on Alice's window. `make` queues
 * each path, `choose` turns the queue into one drop and stages the selection it gives in her chat
 * with Bob, and `draft` reads the attachments back.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { temporaryDirectory } from '../../packages/persistence/src/testing/database.ts'
import { aliceAndBob } from './chats.ts'
import type { DesktopPorts } from './windowless.ts'

/** Alice drops the files that the test has made. Whatever calls itself a film is played. */
export async function choosing(fileHost?: DesktopPorts['fileHost']) {
  const home = temporaryDirectory()
  const paths: string[] = []
  const thumbnail = await photo(255)
  const film = { width: 40, height: 30, durationMs: 1500, thumbnail }
  // The caller's `fileHost` is spread last, so a `video` of its own replaces the one that answers
  // `film` for whatever it is asked.
  const people = await aliceAndBob({ fileHost: { video: async () => film, ...fileHost } })
  const { desk, chat } = people.alice
  const { account, generation } = desk.session()
  const session = { account: account ?? '', generation }

  return {
    ...people,
    chat,
    make(name: string, content: Uint8Array | string): string {
      const path = join(home, name)
      writeFileSync(path, content)
      paths.push(path)
      return path
    },
    async choose() {
      // `splice(0)` empties the queue, so a second `choose` drops just the files made since the
      // first.
      const ticket = desk.chatFiles.captureDrop(desk.window.page.id, paths.splice(0))
      const dropped = await desk.files.drop({ session, ticket })
      if (!dropped.ok || dropped.value.kind !== 'selection') throw new Error('nothing was dropped')
      const { selectionId } = dropped.value.selection
      return chat.run({ action: 'stage-attachments', selectionId })
    },
    draft: async () => (await chat.view()).attachments,
  }
}

export const photo = (red: number) =>
  sharp({ create: { width: 40, height: 30, channels: 3, background: { r: red, g: 0, b: 0 } } })
    .png()
    .toBuffer()
