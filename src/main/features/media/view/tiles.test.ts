import { expect, it, onTestFinished, vi } from 'vitest'
import { createTiles } from './tiles.ts'

it('asks a few times for each picture of an album that nobody has, however many there are', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const asked = new Map<string, number>()
  const reads = new Map<string, () => Promise<Uint8Array>>()
  const files: Parameters<typeof createTiles>[0] = {
    messageThumbnail(_window, _session, _mime, read) {
      const url = `${reads.size}`
      reads.set(url, read)
      return { url, release() {} }
    },
  }
  const thread = {
    data: { connection: () => 'connected' },
    notify: () => void show(),
    scope: {},
    window: {},
  } as unknown as Parameters<typeof createTiles>[1]
  const tileOf = createTiles(files, thread)
  const media = (name: string, ms: number) =>
    ({
      thumbnail: () => ({
        name,
        async read() {
          asked.set(name, (asked.get(name) ?? 0) + 1)
          await new Promise((resolve) => setTimeout(resolve, ms))
          throw new Error('gone')
        },
      }),
    }) as unknown as Parameters<typeof tileOf>[0]
  const asset = { kind: 'image', item: {} } as Parameters<typeof tileOf>[1]

  /** As a message is drawn anew as a whole, and a page that asks for each address once. */
  let album: ReturnType<typeof tileOf>[] = []
  function show(): void {
    const before = album
    if (before.length > 0 && !before.some((tile) => tile?.isStale())) return
    album = ['a', 'b', 'c', 'd'].map((name, at) => tileOf(media(name, 20 * at), asset, undefined))
    for (const tile of before) tile?.release()
    for (const tile of album) {
      if (tile && !before.some((old) => old?.url === tile.url))
        reads
          .get(tile.url)?.()
          .catch(() => {})
    }
  }
  show()
  await vi.advanceTimersByTimeAsync(3_600_000)
  expect([...asked.values()]).toEqual([4, 4, 4, 4])
})
