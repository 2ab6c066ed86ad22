/*
 * Renders the dialogs and the toast with callbacks that write into arrays, then presses buttons
 * and keys as a user would. The callbacks change nothing else, so a dialog stays drawn until the
 * test unmounts it, and everything it asks for can be counted.
 */
import { act, render, screen } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import type { ComponentProps } from 'react'
import { expect, it, onTestFinished, vi } from 'vitest'
import { DesktopConfirmDialog, DesktopDeleteDialog, Toast } from './index.ts'

const press = (name: string) => userEvent.click(screen.getByRole('button', { name }))

/**
 * Later props win: `changes` over `props`, and both over the defaults. `change` draws the same
 * dialog again, so its state is kept, but each call starts from `props` and forgets the changes
 * before it.
 */
function confirmDialog(props: Partial<ComponentProps<typeof DesktopConfirmDialog>> = {}) {
  const heard: string[] = []
  const draw = (changes: typeof props = {}) => (
    <DesktopConfirmDialog
      variant="regular"
      testId="dialog"
      title="Switch?"
      description="Transfers will stop."
      confirmLabel="Switch"
      cancelLabel="Cancel"
      closeLabel="Close"
      onConfirm={() => heard.push('confirm')}
      onCancel={() => heard.push('cancel')}
      {...props}
      {...changes}
    />
  )
  const { rerender, unmount } = render(draw())
  return { heard, unmount, change: (changes: typeof props) => rerender(draw(changes)) }
}

// Two Escapes and the Close button make three requests. The second Escape matters, since the
// engine would close the dialog on it by itself.
it('asks its owner to close, and stays until then', async () => {
  const { heard } = confirmDialog()

  expect(document.activeElement?.textContent).toBe('Cancel')
  await userEvent.keyboard('{Escape}{Escape}')
  await press('Close')

  expect(heard).toEqual(['cancel', 'cancel', 'cancel'])
  expect(screen.getByRole('alertdialog', { name: 'Switch?' })).toHaveProperty('open', true)
})

it('takes nothing while it is busy', async () => {
  const { heard } = confirmDialog({ busy: true })
  await userEvent.keyboard('{Escape}')
  for (const name of ['Close', 'Cancel', 'Switch']) await press(name)
  expect(heard).toEqual([])
})

// After the first Switch, neither another one nor Cancel is heard. A new `retryKey` makes the same
// dialog take one more confirmation, as after a failed try.
it('confirms once for each try', async () => {
  const { heard, change } = confirmDialog({ retryKey: 1 })
  await press('Switch')
  await press('Switch')
  await press('Cancel')
  expect(heard).toEqual(['confirm'])

  change({ retryKey: 2 })
  await press('Switch')
  expect(heard).toEqual(['confirm', 'confirm'])
})

// The opener needs the focus before a dialog is drawn, as that is the place to return to. The
// first dialog finds it still on the page and ignores the fallback; before the second one goes,
// the opener is removed.
it('gives the focus back, or to whom its owner names when that place is gone', () => {
  const { unmount: remove } = render(<button type="button">opener</button>)
  render(<button type="button" id="fallback" />)
  screen.getByText('opener').focus()

  const first = confirmDialog({ returnFocus: '#fallback' })
  first.unmount()
  expect(document.activeElement?.textContent).toBe('opener')

  const second = confirmDialog({ returnFocus: '#fallback' })
  remove()
  second.unmount()
  expect(document.activeElement?.id).toBe('fallback')
})

// Unlike the confirmation above, this dialog still hears Cancel after its first Delete, while the
// second Delete is dropped.
it('deletes once, and can still be left', async () => {
  const heard: string[] = []
  render(
    <DesktopDeleteDialog
      targetKey="chat"
      title="Delete the chat?"
      cancelLabel="Cancel"
      deleteLabel="Delete"
      canDelete
      onConfirm={() => heard.push('delete')}
      onCancel={() => heard.push('cancel')}
    />,
  )
  for (const name of ['Delete', 'Delete', 'Cancel']) await press(name)
  expect(heard).toEqual(['delete', 'cancel'])
})

// Message 2 replaces message 1 after 1500 ms and starts its own time: another 1500 ms dismiss
// nothing. Its mended text keeps the id and so the running time, which ends within the next 500
// ms. Message 1 is never reported.
it('shows every message its full time', () => {
  // The clock has to be replaced before the toast is drawn, or its timer would be a real one.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const dismissed: unknown[] = []
  const draw = (id: number, message: string) => (
    <Toast request={{ id, message }} onDismiss={(gone) => dismissed.push(gone)} />
  )
  const after = (ms: number) => {
    act(() => vi.advanceTimersByTime(ms))
    return [...dismissed]
  }

  const { rerender } = render(draw(1, 'one'))
  after(1500)
  rerender(draw(2, 'two'))
  expect(after(1500)).toEqual([])
  rerender(draw(2, 'two, mended'))
  expect(after(500)).toEqual([2])
})
