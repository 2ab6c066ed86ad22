/*
 * Checks how the text editor orders typing, draft answers, composition and saving. openEditor
 * replaces the owner of the text with promises that a test resolves by hand, so answers can come
 * late or out of order.
 */
import { setImmediate as settled } from 'node:timers/promises'
import { expect, it, vi } from 'vitest'
import { createTextEditor } from './text-editor.ts'

/** The test decides when a draft is answered, and with what. */
function openEditor() {
  const drafts: (PromiseWithResolvers<string | undefined> & { readonly text: string })[] = []
  const save = vi.fn(async (_: string) => true)
  const editor = createTextEditor({
    value: '',
    draft(text) {
      const answer = Promise.withResolvers<string | undefined>()
      drafts.push({ ...answer, text })
      return answer.promise
    },
    save,
  })
  // Answers the newest draft unless an index is given, then waits a turn of the event loop so that
  // the editor has taken the answer in before anything is expected.
  async function answer(text: string | undefined, index = drafts.length - 1): Promise<void> {
    drafts[index]?.resolve(text)
    await settled()
  }
  const shown = () => {
    const { text, hasFailed } = editor.view.get()
    return hasFailed ? `${text} (failed)` : text
  }
  return { ...editor, answer, shown, sent: () => drafts.map(({ text }) => text), saved: save }
}

it('takes the accepted text, unless something was typed since', async () => {
  const { change, answer, shown } = openEditor()
  change('a')
  change('ab')
  // The answer to 'a' comes after 'ab' was sent, so it must not replace 'ab'.
  await answer('A', 0)
  expect(shown()).toBe('ab')
  await answer('a')
  expect(shown()).toBe('a')
})

it('keeps what an input method composes to itself until that is done', async () => {
  const { change, compose, endComposition, save, saved, sent } = openEditor()
  compose()
  change('m')
  change('me')
  // Saving does nothing during composition, which is why no save is expected below.
  await save()
  endComposition('梅')
  expect([sent(), saved.mock.calls]).toEqual([['梅'], []])
})

it('saves once what the user sees, even before it is answered', async () => {
  const { change, save, saved, shown } = openEditor()
  change('ab')
  const both = [save(), save()]
  // The first save is still under way, so this change is dropped and the text stays 'ab'.
  change('abc')
  await Promise.all(both)
  expect([saved.mock.calls, shown()]).toEqual([[['ab']], 'ab'])

  saved.mockResolvedValueOnce(false)
  await save()
  expect(shown()).toBe('ab (failed)')
})
