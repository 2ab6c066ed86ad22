// Takes pictures of the page's screens: `node src/renderer/testing/shots.ts FOLDER`.
import { join } from 'node:path'
import { openBrowser } from './open-page.ts'

const [, , folder = '.'] = process.argv
const browser = await openBrowser()

for (const size of ['usual', 'least'] as const) {
  const page = await browser.open(size)
  const shoot = (name: string) => page.screenshot({ path: join(folder, `${name}-${size}.png`) })
  await page.waitForTimeout(300)
  await shoot('welcome')
  await page.getByRole('button', { name: '简体中文' }).click()
  await shoot('languages')
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: '开始使用' }).click()
  await page.getByRole('img', { name: '扫码登录' }).waitFor()
  await shoot('code')
}
await browser.close()
