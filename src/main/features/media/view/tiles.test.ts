import { expect, it, onTestFinished, vi } from 'vitest'
import { createTiles } from './tiles.ts'

type Thread = Parameters<typeof createTiles>[1]
type TileOf = ReturnType<typeof createTiles>

/** Small pictures that nobody has. */
function missingPictures(notify?: () => void) {
  const asked = new Map<string, number>()
  const reads = new Map<string, () => Promise<Uint8Array>>()
  const files: Parameters<typeof createTiles>[0] = {
    messageThumbnail(_window, _session, _mime, read) {
      const url = `${reads.size}`
      reads.set(url, read)
      return { url, release() {} }
    },
  }
  const data = { connection: () => 'connected' }
  const tileOf = createTiles(files, { data, notify, scope: {}, window: {} } as unknown as Thread)
  const media = (name: string, ms: number) => ({
    thumbnail: () => ({
      name,
      async read() {
        asked.set(name, (asked.get(name) ?? 0) + 1)
        await new Promise((resolve) => setTimeout(resolve, ms))
        throw new Error('gone')
      },
    }),
  })
  const asset = { kind: 'image', item: {} } as Parameters<TileOf>[1]

  return {
    asked,
    tile: (name: string, ms = 0) =>
      tileOf(media(name, ms) as unknown as Parameters<TileOf>[0], asset, undefined),
    /** As the page does with an address that it has not seen before. */
    load: (url = '') =>
      reads
        .get(url)?.()
        .catch(() => {}),
  }
}

it('asks a few times for each picture of an album that nobody has, however many there are', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { asked, tile, load } = missingPictures(() => show())

  /** As a message is drawn anew as a whole, and a page that asks for each address once. */
  let album: ReturnType<typeof tile>[] = []
  function show(): void {
    const before = album
    if (before.length > 0 && !before.some((tile) => tile?.isStale())) return
    album = ['a', 'b', 'c', 'd'].map((name, at) => tile(name, 20 * at))
    for (const tile of before) tile?.release()
    for (const tile of album) {
      if (!before.some((old) => old?.url === tile?.url)) void load(tile?.url)
    }
  }
  show()
  await vi.advanceTimersByTimeAsync(3_600_000)
  expect([...asked.values()]).toEqual([4, 4, 4, 4])
})

it('tries a failed picture again for whoever asks by themselves, also where another row shows it', async () => {
  const { tile, load } = missingPictures()
  const [first, second] = [tile('a'), tile('a')]
  expect(first?.url).toBe(second?.url)
  await load(first?.url)
  first?.release()
  expect(tile('a')?.url).not.toBe(second?.url)
})
