/*
 * Runs pullGroupPages against an in-memory log and checks what gets shown and where the cursor and
 * scan come to rest. Each store keeps its cursor and scan between pulls, so a second pull resumes
 * as a later run would. Tests change keys or answers in between to decide what can be opened next.
 */
import { expect, it } from 'vitest'
import { type KeyScan, type PageItemStatus, pullGroupPages } from './key-scan.ts'

/** A store with a message for each text, two on a page. "e3" needs the key of epoch 3, "+3" brings it. */
function store(log: readonly string[]) {
  const keys = new Set<number>()
  const answers = { isDown: false }
  // A set, since messages behind a held one are read again; each is listed once, where it was
  // first shown.
  const shown = new Set<string>()
  let cursor: { at: number } | undefined
  let scan: KeyScan | undefined
  const pulled: number[] = []

  async function process(message: string): Promise<PageItemStatus> {
    const epoch = Number(message.slice(1))
    if (message.startsWith('e') && !keys.has(epoch)) return { heldEpoch: epoch }
    if (message.startsWith('?') && answers.isDown) return 'unanswered'
    // The first reading only hands over the key and is not shown; the message counts as shown when
    // a replay reads it again.
    if (message.startsWith('+') && !keys.has(epoch)) {
      keys.add(epoch)
      return 'key'
    }
    shown.add(message)
    return 'done'
  }

  return {
    keys,
    answers,
    pulled,
    shown: () => [...shown].join(' '),
    place: () => [cursor?.at, scan?.next.at, scan?.held],

    pull: () =>
      pullGroupPages<string>({
        cursor,
        scan,
        async pull(from) {
          const at = Number(from?.at ?? 0)
          pulled.push(at)
          const messages = log.slice(at, at + 2)
          return { messages, next: { at: at + messages.length }, end: at + 2 >= log.length }
        },
        openPage: async () => ({ process, close() {} }),
        revisit: async (held) => held.some((epoch) => keys.has(epoch)),
        settle: async () => {},
        async commit(next) {
          cursor = { at: Number(next.at) }
        },
        async saveScan(next) {
          scan = next
        },
      }),
  }
}

it('shows what stands behind a message without a key, and opens that one later', async () => {
  const { pull, shown, place, keys, pulled } = store(['a', 'b', 'e3', 'c', 'd'])
  await pull()
  expect([shown(), place()]).toEqual(['a b c d', [2, 5, [3]]])

  // Emptied in place, because the store goes on pushing to this same array.
  pulled.length = 0
  await pull()
  // Epoch 3 is still missing, so the pull resumes at 5 and leaves the cursor at 2, before "e3".
  expect([pulled, place()]).toEqual([[5], [2, 5, [3]]])

  keys.add(3)
  await pull()
  expect([shown(), place()]).toEqual(['a b c d e3', [5, undefined, undefined]])
})

it.each([
  ['one', ['e3', 'a', '+3', 'b'], 'a b e3 +3', false],
  ['two, of which the second opens the next pass', ['e3', 'e4', '+3', 'a', '+4'], 'a e3 +3', true],
])('reads again at once what a key on the way opens: %s', async (_, log, opened, isReadable) => {
  const { pull, shown } = store(log)
  // One pull replays once. In the second case "+3" uses that up, so "+4" can only report
  // isReadable, with "e4" still held.
  expect(await pull()).toMatchObject({ isReadable, isUnanswered: false })
  expect(shown().split(' ').sort()).toEqual(opened.split(' ').sort())
})

it('begins anew where it cannot say what is missing', async () => {
  const epochs = Array.from({ length: 17 }, (_, epoch) => `e${epoch}`)
  const many = store(epochs)
  await many.pull()
  // Sixteen epochs fit; the seventeenth makes the scan drop its list, so the next pull starts from
  // the cursor, here the beginning.
  expect(many.place()).toEqual([undefined, 17, undefined])
  for (const epoch of epochs.keys()) many.keys.add(epoch)
  await many.pull()
  expect(many.place()).toEqual([17, undefined, undefined])

  const silent = store(['a', '?1', 'b'])
  silent.answers.isDown = true
  expect(await silent.pull()).toMatchObject({ isUnanswered: true })
  expect([silent.shown(), silent.place()]).toEqual(['a b', [undefined, 3, undefined]])
  silent.answers.isDown = false
  await silent.pull()
  expect([silent.shown(), silent.place()]).toEqual(['a b ?1', [3, undefined, undefined]])
})
