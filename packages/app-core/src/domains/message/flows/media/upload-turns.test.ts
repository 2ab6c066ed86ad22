import { expect, it, onTestFinished, vi } from 'vitest'
import { createUploadTurns } from './upload-turns.ts'

/** Files that are sent one after the other to the same chat, and what has left of them. */
function chat() {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const inTurn = createUploadTurns()
  const { signal } = new AbortController()
  const left: string[] = []

  function send(name: string) {
    const { promise, resolve: finish, reject } = Promise.withResolvers<void>()
    let noteProgress = () => {}
    const sent = inTurn({
      chat: 'c',
      signal,
      upload(note) {
        noteProgress = note
        return promise
      },
      leave: async () => void left.push(name),
    }).catch(() => {})
    return { sent, finish, fail: () => reject(new Error('refused')), move: () => noteProgress() }
  }
  return { left, send }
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
