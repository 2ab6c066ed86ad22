/*
 * Checks in a browser that fonts are read only when needed: none for the login page or the
 * contacts view, three once a contact's details are open.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { browserForTests } from '../testing/browser-for-tests.ts'
import { ACCOUNT } from '../testing/open-page.ts'

const browser = browserForTests()

/** The faces that the page has begun to read, and how that went. */
const facesRead = (page: Page) =>
  page.evaluate(async () => {
    // Waits for faces that are still loading, so that the list doesn't depend on how fast they
    // come.
    await document.fonts.ready
    // FontFace objects can't be handed out of the page, so each becomes a string, and a face that
    // failed shows by its status.
    return [...document.fonts]
      .filter(({ status }) => status !== 'unloaded')
      .map(({ family, weight, status }) => `${family} ${weight} ${status}`)
  })

it('reads no font before somebody looks at a contact', async () => {
  const login = await browser.open()
  await login.getByText('一键登录').first().waitFor()
  expect(await facesRead(login)).toEqual([])

  const page = await browser.open('usual', { account: ACCOUNT })
  await page.getByRole('button', { name: '联系人' }).click()
  expect(await facesRead(page)).toEqual([])
  await page.getByRole('button', { name: /韩梅梅/ }).click()
  await page.getByRole('heading', { name: '韩梅梅' }).waitFor()
  expect(await facesRead(page)).toEqual([
    'NotoSansSC-Regular normal loaded',
    'RobotoMono-Regular normal loaded',
    'NotoSansSC-Regular 500 loaded',
  ])
})
