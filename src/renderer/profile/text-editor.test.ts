import { setImmediate as settled } from 'node:timers/promises'
import { expect, it, vi } from 'vitest'
import { createTextEditor } from './text-editor.ts'

/** The test decides when a draft is answered, and with what. */
function openEditor() {
  const drafts: (PromiseWithResolvers<string | undefined> & { readonly text: string })[] = []
  const submit = vi.fn(async () => true)
  const editor = createTextEditor({
    value: '',
    draft(text) {
      const answer = Promise.withResolvers<string | undefined>()
      drafts.push({ ...answer, text })
      return answer.promise
    },
    submit,
  })
  async function answer(text: string | undefined, index = drafts.length - 1): Promise<void> {
    drafts[index]?.resolve(text)
    await settled()
  }
  const shown = () => {
    const { text, hasFailed } = editor.view.get()
    return hasFailed ? `${text} (failed)` : text
  }
  return { ...editor, answer, submit, shown, sent: () => drafts.map(({ text }) => text) }
}

it('takes the accepted text, unless something was typed since', async () => {
  const { change, answer, shown } = openEditor()
  change('a')
  change('ab')
  await answer('A', 0)
  expect(shown()).toBe('ab')
  await answer('a')
  expect(shown()).toBe('a')
})

it('keeps what an input method composes to itself until that is done', async () => {
  const { change, compose, endComposition, save, submit, sent } = openEditor()
  compose()
  change('m')
  change('me')
  await save()
  endComposition('梅')
  expect([sent(), submit.mock.calls.length]).toEqual([['梅'], 0])
})

it('saves once, what the user sees, after it has arrived', async () => {
  const { change, answer, save, submit, sent, shown } = openEditor()
  change('ab')
  const saved = Promise.all([save(), save()])
  change('abc')
  await answer(undefined)
  expect([submit.mock.calls.length, sent()]).toEqual([0, ['ab', 'ab']])
  await answer('ab')
  await saved
  expect([submit.mock.calls.length, shown()]).toEqual([1, 'ab'])

  submit.mockResolvedValueOnce(false)
  await save()
  expect(shown()).toBe('ab (failed)')
})
