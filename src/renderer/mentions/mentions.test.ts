/*
 * Drives the composer in a real browser, with the keyboard and pointer, against a fake chat and
 * group. `open` gives every test its own page and the means to read what is seen and what was
 * sent. The tests go through choosing, editing, undo, dismissal, sending, failure and edit mode.
 * Results that arrive a little later are polled or waited for, not read at once.
 */
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { browserForTests } from '../testing/browser-for-tests.ts'
import { openChat } from '../testing/open-chat.ts'

const browser = browserForTests({ entry: join(import.meta.dirname, 'testing/page.tsx') })

async function open() {
  const complaints: string[] = []
  const page = await browser.open('least', {}, (line) => complaints.push(line))
  // Checked at the end of each test, so a page that complained fails even a test whose own
  // expectations held.
  onTestFinished(async () => {
    await page.close()
    expect(complaints).toEqual([])
  })
  await openChat(page, [])
  const input = page.getByRole('textbox', { name: '输入消息' })
  await input.focus()
  return {
    page,
    input,
    list: page.getByRole('listbox', { name: '群成员' }),
    chosen: page.getByRole('option', { selected: true }),
    // Reads the marks of the mirror, which is where names are coloured; the text area's value
    // can't tell a name from plain text.
    named: () => page.locator('.mention-mirror mark').allTextContents(),
    sent: () => page.evaluate(() => program.chat.thread().commands),
  }
}

it('offers members at an "@", names the chosen one, and keeps the name through edits', async () => {
  const { page, input, list, chosen, named, sent } = await open()
  await page.keyboard.type('hi @')
  await list.waitFor()
  expect(await list.getByRole('option').count()).toBe(8)
  expect(await input.getAttribute('aria-controls')).toBe(await list.getAttribute('id'))
  // From the first entry, up wraps round to the last of the eight.
  await page.keyboard.press('ArrowUp')
  expect(await chosen.textContent()).toBe('Kate')
  // A new query moves the highlight back to the top, so the one ArrowDown below goes from Lucy to
  // Lily.
  await page.keyboard.type('L')
  expect(await list.getByRole('option').allTextContents()).toEqual(['Lucy', 'Lily'])
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await expect.poll(() => input.inputValue()).toBe('hi @Lily ')
  expect(await list.count()).toBe(0)
  expect(await named()).toEqual(['@Lily'])

  await page.keyboard.type('there')
  await page.keyboard.press('Home')
  await page.keyboard.type('oh ')
  await expect.poll(named).toEqual(['@Lily'])
  const mention = { key: 'key of Lily', start: 6, end: 11 }
  await expect
    .poll(async () => (await sent()).at(-1))
    .toEqual({ action: 'set-group-text', text: 'oh hi @Lily there', mentions: [mention] })

  // From behind "oh ", at 3, five steps lead to 8, between "L" and "i". The two deletions cut into
  // the name, which leaves plain text.
  for (let step = 0; step < 5; step++) await page.keyboard.press('ArrowRight')
  await page.keyboard.press('Delete')
  await page.keyboard.press('Delete')
  expect(await named()).toEqual([])
})

it('names again whom undo and redo bring back', async () => {
  const { page, input, list, named, sent } = await open()
  await page.keyboard.type('hi @Lil')
  await list.waitFor()
  await page.keyboard.press('Enter')
  await page.keyboard.type('there')
  const whole = 'hi @Lily there'
  const mention = { key: 'key of Lily', start: 3, end: 8 }

  /** Undoes or repeats until the text is that again. */
  const until = (keys: string, text: string) =>
    expect
      .poll(
        async () => {
          // Presses once per poll and only while the text differs, because the number of steps in
          // which the browser undoes typing isn't fixed.
          if ((await input.inputValue()) !== text) await page.keyboard.press(keys)
          return input.inputValue()
        },
        { timeout: 30_000 },
      )
      .toBe(text)

  for (let letter = 0; letter < 8; letter++) await page.keyboard.press('Backspace')
  expect(await named()).toEqual([])
  await until('Control+z', whole)
  expect(await named()).toEqual(['@Lily'])
  // Going back to the empty draft makes redo bring in the name again, rather than just the letters
  // behind it.
  await until('Control+z', '')
  await until('Control+Shift+z', whole)
  expect(await named()).toEqual(['@Lily'])
  await expect
    .poll(async () => (await sent()).at(-1))
    .toEqual({ action: 'set-group-text', text: whole, mentions: [mention] })
})

it('shows a draft that names somebody as wide as its text area, beside a scroll bar too', async () => {
  // A border stands in for the scroll bar, since both take from `clientWidth`. It appears only
  // once there is text, so the width changes just as the draft arrives.
  const { page, input } = await open()
  // This browser shows no scroll bars.
  await page.addStyleTag({
    content: 'textarea:not(:placeholder-shown) { border-inline-end: 4px solid !important }',
  })
  // The draft comes from the chat here, not from typing, so the mirror has to measure a text area
  // that is only now being filled.
  await page.evaluate(() => {
    const composerMentions = [{ key: 'key of Lily', label: '@Lily', start: 0, end: 5 }]
    program.chat.thread().change({ composer: { mode: 'text', text: '@Lily' }, composerMentions })
  })
  const mirror = page.locator('.mention-mirror')
  const widthOf = (element: Element) => element.clientWidth
  expect(await mirror.evaluate(widthOf)).toBe(await input.evaluate(widthOf))
})

it('stays closed where Escape closed it, and opens for another "@"', async () => {
  const { page, list, input } = await open()
  await page.keyboard.type('@')
  await list.waitFor()
  await page.keyboard.press('Escape')
  // Still the same "@", so the list must not come back with more letters.
  await page.keyboard.type('Lu')
  expect(await list.count()).toBe(0)
  await page.keyboard.type(' @Ka')
  await list.getByText('Kate').click()
  await expect.poll(() => input.inputValue()).toBe('@Lu @Kate ')
  // Asks for a member from outside the list, which takes the path of `insertRequest`.
  await page.evaluate(() => group.insert(1))
  await expect.poll(() => input.inputValue()).toBe('@Lu @Kate @李雷 ')
  // One undo removes the inserted name as a whole and leaves the one before it.
  await page.keyboard.press('Control+z')
  await expect.poll(() => input.inputValue()).toBe('@Lu @Kate ')
})

it('offers members wherever the caret is behind an "@", and nobody once the text was sent', async () => {
  const { page, input, list, sent } = await open()
  await page.keyboard.type('mail me @K ')
  await list.waitFor({ state: 'detached' })
  await page.keyboard.press('ArrowLeft')
  await list.waitFor()
  await page.getByRole('button', { name: '发送', exact: true }).click()
  await list.waitFor({ state: 'detached' })
  // With the list gone, Enter must send "now" and not choose a member. Together with the button
  // that makes two submissions.
  await page.keyboard.type('now')
  await page.keyboard.press('Enter')
  expect(await input.inputValue()).toBe('')
  await expect
    .poll(async () => (await sent()).filter(({ action }) => action === 'submit-composer').length)
    .toBe(2)
})

it('says that members could not be loaded, and tries again', async () => {
  const { page, list } = await open()
  await page.keyboard.type('@')
  await list.waitFor()
  // The failure replaces the list with a status that holds the retry button.
  await page.evaluate(() => group.fail())
  await page.getByRole('button', { name: '重试' }).click()
  await list.waitFor()
})

it('names nobody in another wording of an earlier message', async () => {
  const { page, list, sent } = await open()
  const editing = { mode: 'edit', status: 'editing', originalText: '', savedDraft: '' } as const
  const composer = { ...editing, text: '', messageId: 'm1' }
  await page.evaluate((composer) => program.chat.thread().change({ composer }), composer)
  await page.keyboard.type('@')
  // Waiting for the command first proves that the "@" was handled, so the missing list isn't
  // merely late. The command is `set-text`, without mentions, unlike the `set-group-text` of an
  // ordinary draft.
  await expect.poll(async () => (await sent()).at(-1)).toEqual({ action: 'set-text', text: '@' })
  expect(await list.count()).toBe(0)
})
