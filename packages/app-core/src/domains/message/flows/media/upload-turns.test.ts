import { expect, it, onTestFinished, vi } from 'vitest'
import { createUploadTurns } from './upload-turns.ts'

/** Files that are sent one after the other to the same chat, and what has left of them. */
function chat() {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const inTurn = createUploadTurns()
  const begun: string[] = []
  const left: string[] = []

  function send(name: string) {
    const { promise, resolve: finish, reject } = Promise.withResolvers<void>()
    const task = new AbortController()
    let noteProgress = () => {}
    const sent = inTurn({
      chat: 'c',
      signal: task.signal,
      upload(note) {
        begun.push(name)
        noteProgress = note
        return promise
      },
      leave: async () => void left.push(name),
    }).catch(() => {})
    const fail = () => reject(new Error('refused'))
    return { sent, finish, fail, stop: () => task.abort(), move: () => noteProgress() }
  }
  return { begun, left, send }
}

it('lets files leave in the order in which they were sent, however long one takes', async () => {
  const { left, send } = chat()
  const [film, picture, note] = ['film', 'picture', 'note'].map(send)
  picture.finish()
  note.finish()
  for (let seconds = 0; seconds < 600; seconds += 10) {
    film.move()
    await vi.advanceTimersByTimeAsync(10_000)
  }
  expect(left).toEqual([])
  film.finish()
  await Promise.all([film.sent, picture.sent, note.sent])
  expect(left).toEqual(['film', 'picture', 'note'])
})

it.each(['fails', 'stands still'])('holds up nobody with an upload that %s', async (how) => {
  const { left, send } = chat()
  const [film, picture] = ['film', 'picture'].map(send)
  picture.finish()
  if (how === 'fails') film.fail()
  else await vi.advanceTimersByTimeAsync(15_000)
  await picture.sent
  expect(left).toEqual(['picture'])
})

it('uploads a few at a time, and gives the place of one that stands still to the next', async () => {
  const { begun, send } = chat()
  const [a, , c] = ['a', 'b', 'c', 'd', 'e'].map(send)
  c.stop()
  await c.sent
  const counts: number[] = []
  for (let seconds = 0; seconds <= 30; seconds += 5) {
    a.move()
    counts.push(begun.length)
    await vi.advanceTimersByTimeAsync(5000)
  }
  expect(counts).toEqual([2, 2, 2, 3, 3, 3, 4])
  expect(begun).toEqual(['a', 'b', 'd', 'e'])
})
