/*
 * The time until a large film shows its first picture is compared with a floor: the same film
 * without padding, plus one copy and one checksum of the large file. Both go through `watch`,
 * which drops the file on the page and loads its preview. The films are made once, before the
 * rounds.
 */
import { createHash } from 'node:crypto'
import { createReadStream, writeFileSync } from 'node:fs'
import { copyFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { startServiceNetwork } from '@quorl/dev-network'
import type { Page } from 'playwright-core'
import type { DesktopGlobals } from '../../src/bridge/index.ts'
import { type BenchRow, compare } from '../../tools/bench/compare.ts'
import { drop, recordFilm } from './dropping.ts'
import { seat } from './two-people.ts'

const MIB = 1024 * 1024
const LARGE_MIB = Number(process.env.QUORL_FILM_MIB ?? 99)

/** What players pass over, as a film has it for its other tracks. */
function filling(size: number): Buffer {
  // An MP4 box starts with its size in four bytes, big-endian and counting the header, then a
  // four-letter type. At 99 MiB that is 103809024. The size must be at least 8 and fit in 32 bits.
  const box = Buffer.alloc(size)
  box.writeUInt32BE(size)
  box.write('free', 4)
  return box
}

/** Takes the film in, asks for it as the viewer does, and waits until it has a picture. */
async function watch(page: Page, path: string): Promise<void> {
  const picked = await drop(page, path)
  if (picked.kind !== 'selection') throw new Error(picked.kind)
  const { selectionId, items } = picked.selection
  // The function runs in the page and cannot see variables from here, so both ids are handed over
  // as an argument.
  await page.evaluate(
    async ([selectionId, assetId]) => {
      const { desktopApp, desktopChatFiles } = globalThis as unknown as DesktopGlobals
      const { account, generation } = (await desktopApp.connect()).session
      const session = { account: account ?? '', generation }
      const preview = await desktopChatFiles.preview({ session, assetId })
      if (!preview.ok || preview.value.status !== 'ready') throw new Error(JSON.stringify(preview))
      const video = document.createElement('video')
      video.preload = 'auto'
      video.src = preview.value.displayUrl
      await new Promise((resolve, reject) => {
        // `loadeddata` fires once the first frame is there, without waiting for the rest of the
        // film.
        video.onloadeddata = resolve
        video.onerror = reject
      })
      // Dropping the source and calling `load` makes the element let go of the film before the
      // selection is released.
      video.removeAttribute('src')
      video.load()
      await desktopChatFiles.release({ session, selectionId })
    },
    [selectionId, items[0]?.id ?? ''] as const,
  )
}

/** The size of a film must not be felt beyond the one copy that is made and checked of it. */
export default async function firstFrame(): Promise<BenchRow[]> {
  const closers: (() => unknown)[] = []
  // New closers go to the front, so what was opened last is closed first and the network goes
  // last.
  const onEnd = (close: () => unknown) => closers.unshift(close)
  const net = await startServiceNetwork()
  onEnd(net.close)
  const { page, desk } = await seat(net, onEnd)
  const path = (name: string) => join(desk.desktop.home, name)
  const film = await recordFilm(page)
  writeFileSync(path('small.mp4'), film)
  // The padding goes after the film, so no offset inside it moves and both files show the same
  // picture.
  writeFileSync(path('large.mp4'), Buffer.concat([film, filling(LARGE_MIB * MIB)]))

  const row = await compare({
    measured: `a film of ${LARGE_MIB} MiB until its first picture, beside a small one and a copy`,
    noticed: 'pictures and files',
    target: 2,
    rounds: 5,
    run: () => watch(page, path('large.mp4')),
    async floor() {
      await watch(page, path('small.mp4'))
      await copyFile(path('large.mp4'), path('copy.mp4'))
      // Reads the whole copy through the hash; the digest itself is not needed, only the time it
      // takes.
      await pipeline(createReadStream(path('copy.mp4')), createHash('sha256'))
    },
  })
  for (const close of closers) await close()
  return [row]
}
