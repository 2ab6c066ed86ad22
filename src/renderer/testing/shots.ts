// Takes pictures of the page's screens: `node src/renderer/testing/shots.ts FOLDER`.
import { join } from 'node:path'
import { openBrowser } from './open-page.ts'

const [, , folder = '.'] = process.argv
const browser = await openBrowser()

for (const size of ['usual', 'least'] as const) {
  const page = await browser.open(size)
  const shoot = (name: string) => page.screenshot({ path: join(folder, `${name}-${size}.png`) })
  await page.getByRole('button', { name: '开始使用' }).waitFor()
  await page.getByRole('button', { name: '身份自主' }).click()
  await page.waitForTimeout(300)
  await shoot('welcome')
  await page.getByRole('button', { name: '简体中文' }).click()
  await shoot('languages')
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: '开始使用' }).click()
  await page.getByRole('img', { name: '扫码登录' }).waitFor()
  await shoot('code')
  const attemptId = 'attempt-1'
  await page.evaluate(
    (id) => program.pairLogin.publish({ phase: 'expired', attemptId: id }),
    attemptId,
  )
  await shoot('code-expired')
  await page.evaluate(
    (id) =>
      program.pairLogin.publish({
        phase: 'failed',
        attemptId: id,
        error: { code: 'ERR_PAIR_AUTHORIZATION' },
      }),
    attemptId,
  )
  await shoot('code-refused')

  const account = `did:vq:${'a1'.repeat(16)}`
  const workspace = await browser.open(size, { account })
  const shootWorkspace = (name: string) =>
    workspace.screenshot({ path: join(folder, `${name}-${size}.png`) })
  await workspace.getByRole('button', { name: /韩梅梅/ }).waitFor()
  await shootWorkspace('workspace')
  await workspace.getByRole('button', { name: /韩梅梅/ }).click()
  await shootWorkspace('chat')
  await workspace.getByRole('button', { name: '设置' }).click()
  await shootWorkspace('settings')

  const arabic = await browser.open(size, { locale: 'ar' })
  await arabic.getByRole('button', { name: 'العربية' }).click()
  await arabic.screenshot({ path: join(folder, `arabic-${size}.png`) })
}
await browser.close()
