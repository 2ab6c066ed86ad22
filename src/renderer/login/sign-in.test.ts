import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { readCode } from '../../../tools/desktop/read-code.ts'
import { browserForTests } from '../testing/browser-for-tests.ts'
import { keyboardOf } from '../testing/keyboard.ts'

const browser = browserForTests()

/** What the code on show is meant to say. */
const offer = (page: Page): Promise<string | undefined> =>
  page.evaluate(() => {
    const state = program.pairLogin.get()
    return state.phase === 'waiting-scan' ? state.qr : undefined
  })

it('shows codes that a reader takes from a plain picture of the screen', async () => {
  const page = await browser.open('least')
  await page.getByRole('button', { name: '开始使用' }).click()

  for (let code = 0; code < 5; code++) {
    const image = page.getByRole('img', { name: '扫码登录' })
    await image.waitFor()
    expect(readCode(await page.screenshot())).toBe(await offer(page))
    await page.getByRole('button', { name: '返回' }).click()
    await page.getByRole('button', { name: '开始使用' }).click()
  }
})

it('tells a screen reader of a theme that was picked, and not of the next by itself', async () => {
  const page = await browser.open()
  await page.clock.install()
  await page.reload() // so that the first timer, too, goes by this clock
  const spoken = page.locator('[aria-live=polite]').getByRole('heading')
  await page.getByRole('button', { name: '身份自主' }).waitFor()
  await page.clock.pauseAt(Date.now() + 600_000)
  expect(await spoken.count()).toBe(0)

  await page.getByRole('button', { name: '身份自主' }).click()
  expect(await spoken.textContent()).toBe('身份自主')

  await page.clock.runFor(3000)
  await page.getByRole('heading', { name: '多端同步' }).waitFor()
  expect(await spoken.count()).toBe(0)
})

it('is all within reach of the keyboard, and the console stays silent', async () => {
  const complaints: string[] = []
  const page = await browser.open('usual', {}, (line) => complaints.push(line))
  const { press, focused, reach } = keyboardOf(page)
  await page.getByRole('button', { name: '开始使用' }).waitFor()

  await reach('最大化窗口')
  await press('Enter')
  await reach('还原窗口')

  await reach('简体中文')
  await press('Enter')
  await page.keyboard.type('engl')
  await press('Tab', 'Space')
  await reach('确定')
  await press('Enter')
  expect(await focused()).toBe('English')

  await reach('Get started')
  await press('Enter')
  await page.getByRole('img', { name: 'Sign in with QR code' }).waitFor()
  await press('Tab')
  expect(await focused()).toBe('Google')
  const first = await offer(page)
  await page.evaluate(() => {
    const state = program.pairLogin.get()
    if (state.phase !== 'idle') {
      program.pairLogin.publish({ phase: 'expired', attemptId: state.attemptId })
    }
  })
  await page.getByText('QR code expired').waitFor()
  await reach('Refresh')
  await press('Enter')
  await page.getByText('QR code expired').waitFor({ state: 'detached' })
  expect(await offer(page)).not.toBe(first)

  await reach('Back')
  await page.evaluate(() =>
    program.pairLogin.publish({
      phase: 'failed',
      attemptId: 'last',
      error: { code: 'ERR_PAIR_AUTHORIZATION' },
    }),
  )
  await page.getByRole('dialog', { name: 'Sign-in failed' }).waitFor()
  await press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  expect(await focused()).toBe('Back')
  await reach('Refresh')
  await press('Enter')
  await page.getByText('QR code expired').waitFor({ state: 'detached' })
  await reach('Back')
  await press('Enter')
  await page.getByRole('button', { name: 'Get started' }).waitFor()
  expect(complaints).toEqual([])
})
