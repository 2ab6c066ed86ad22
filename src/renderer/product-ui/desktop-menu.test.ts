/*
 * Drives the menu in a browser page, a new one before each test. A test presses the button that
 * opens one form of the menu, acts by keyboard, pointer or window size, and compares where the
 * focus went or what the page has noted in `globalThis.heard`. Order matters: the menu moves the
 * focus as it opens, so `walk` has to come after `open`.
 */
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeEach, expect, it } from 'vitest'
import { browserForTests } from '../testing/browser-for-tests.ts'
import { keyboardOf } from '../testing/keyboard.ts'

const browser = browserForTests({ entry: join(import.meta.dirname, 'testing/menus.tsx') })
let page: Page
beforeEach(async () => {
  page = await browser.open('least')
  return () => page.close()
})

const open = (name: string) => page.getByRole('button', { name, exact: true }).click()
const heard = () => page.evaluate(() => globalThis.heard)

/**
 * Gives the focus before the first key and after each one, so that two keys make three entries,
 * and no keys tell where the focus is now.
 */
async function walk(...keys: string[]): Promise<(string | null | undefined)[]> {
  const { press, focused } = keyboardOf(page)
  const steps = [await focused()]
  for (const key of keys) {
    await press(key)
    steps.push(await focused())
  }
  return steps
}

it('leads through its entries in a circle, past those that are disabled', async () => {
  await open('plain')
  const last = expect.stringMatching(/^Delete/)
  expect(await walk('ArrowDown', 'ArrowDown', 'ArrowDown', 'ArrowUp', 'Home', 'End')).toEqual([
    'Copy',
    'Stay open',
    last,
    'Copy',
    last,
    'Copy',
    last,
  ])
})

// The arrows swap for a language that is read from the right. Beside the toolbar, they do nothing:
// the focus stays on Copy until ArrowUp leads to the last button, 👏. From there, one step on wraps
// to 👍, and two steps back pass 👏 to 🔥.
it.each([
  ['toolbar', 'ArrowRight', 'ArrowLeft'],
  ['arabic', 'ArrowLeft', 'ArrowRight'],
])('leads along its toolbar, too: %s', async (form, on, back) => {
  await open(form)
  expect(await walk(on, 'ArrowUp', on, back, back)).toEqual([
    'Copy',
    'Copy',
    '👏',
    '👍',
    '👏',
    '🔥',
  ])
})

it('goes on by keyboard from where the pointer was', async () => {
  await open('plain')
  await page.getByRole('menuitem', { name: 'Stay open' }).hover()
  expect(await walk('ArrowUp')).toEqual(['Stay open', 'Copy'])
})

// The menu needs more room than 160 by 120, so it fills the window exactly. It is placed anew only
// once the resize is heard, hence the poll.
it('stays in a window that shrinks', async () => {
  await open('plain')
  await page.setViewportSize({ width: 160, height: 120 })
  const box = () => page.getByRole('menu').boundingBox()
  await expect.poll(box).toEqual({ x: 0, y: 0, width: 160, height: 120 })
})

// A checked entry goes before the others, and a button of the emoji grid before everything else.
// The check mark is part of the text that is read.
it.each([
  ['radio', 'Two✓'],
  ['panel', '🙂'],
])('begins where the user will go on: %s', async (form, first) => {
  await open(form)
  expect(await walk()).toEqual([first])
})

// The first Enter is answered with `false`, so the focus stays on its entry and only `more` is
// noted. The second notes its choice before the reason for closing, and the focus is back on the
// button.
it('gives the focus back after a choice, unless that keeps it open', async () => {
  await open('plain')
  expect(await walk('ArrowDown', 'Enter', 'Home', 'Enter')).toEqual([
    'Copy',
    'Stay open',
    'Stay open',
    'Copy',
    'plain',
  ])
  expect(await heard()).toEqual(['more', 'copy', 'action'])
})

// What has opened the menu counts as inside, so a press on it gives no reason. A wheel gives one,
// though its scroll follows.
it.each<[string, () => Promise<unknown>, string[]]>([
  ['a press beside it', () => page.mouse.click(900, 500), ['outside']],
  ['a press on what has opened it', () => page.mouse.click(20, 20), []],
  ['a scroll behind it', () => page.mouse.wheel(0, 40), ['scroll']],
  ['Tab', () => page.keyboard.press('Tab'), ['tab']],
])('hears %s', async (_, act, reasons) => {
  await open('plain')
  await act()
  await expect.poll(heard).toEqual(reasons)
})

// The first Escape must not reach the dialog, which would ask to close as well. Only the second
// one, with the menu gone, takes the dialog away.
it.each<[string, () => Promise<unknown>]>([
  ['Escape is pressed', () => page.keyboard.press('Escape')],
  ['the window is moved', () => page.mouse.click(900, 1)],
])('closes alone when %s in a dialog', async (_, act) => {
  await open('ask')
  const dialog = page.getByRole('dialog', { name: 'Dialog' })
  await dialog.getByRole('button', { name: 'plain' }).click()
  expect(await walk()).toEqual(['Copy'])
  // As the title bar does, and the edges of the window.
  await page.evaluate(() => addEventListener('mousedown', (event) => event.preventDefault()))
  await act()
  await page.getByRole('menu').waitFor({ state: 'detached' })
  expect(await walk()).toEqual(['plain'])
  expect(await dialog.isVisible()).toBe(true)
  await page.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })
})

// Looks up what is drawn 9 pixels inside the entry's corner. Were the menu cut off or covered
// there, another element would answer.
it('shows whole over a chat that cuts off what leaves it', async () => {
  await open('plain')
  const entry = page.getByRole('menuitem', { name: /^Delete/ })
  const box = await entry.boundingBox()
  const onTop = await page.evaluate(
    ([x, y]) => document.elementFromPoint(x, y)?.closest('button')?.textContent,
    [(box?.x ?? 0) + 9, (box?.y ?? 0) + 9],
  )
  expect(onTop).toBe(await entry.textContent())
})
