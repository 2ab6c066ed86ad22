// Takes the README's picture, of the real window: `npx node tools/readme-picture.ts`. A newcomer has
// written with those who live on the local network, as anybody can after `npm start`.
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { openDesk, signIn } from '../test/program/desk.ts'
import { dropOnChat } from '../test/program/dropping.ts'
import { openLocalNetwork } from './local-network/local-network.ts'

const PICTURE = 'docs/window.png'

/** What a newcomer sees from their window. */
const VIEW = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 -60 900 660">
  <linearGradient id="sky" x2="0" y2="1">
    <stop stop-color="#7CC4E8"/>
    <stop offset="1" stop-color="#FBE7C6"/>
  </linearGradient>
  <rect y="-60" width="900" height="660" fill="url(#sky)"/>
  <circle cx="660" cy="170" r="56" fill="#FFF6D8"/>
  <path d="M0 400 190 230 330 350 520 180 720 370 900 260V600H0Z" fill="#7FA3B5"/>
  <path d="M0 460C220 370 380 450 560 410S820 360 900 400V600H0Z" fill="#6FAE7A"/>
  <path d="M0 540C250 440 500 560 900 470V600H0Z" fill="#3F7F5B"/>
  <path d="M236 430h92v70h-92Z" fill="#F7EBDC"/>
  <path d="m222 434 60-52 60 52Z" fill="#C8553D"/>
  <path d="M268 456h26v44h-26Z" fill="#6B4A3A"/>
</svg>`

const closing: (() => unknown)[] = []
const onEnd = (close: () => unknown) => void closing.push(close)

async function takePicture(): Promise<Buffer> {
  const dir = mkdtempSync(join(tmpdir(), 'quorl-readme-'))
  onEnd(() => rmSync(dir, { recursive: true }))
  const { net, close } = await openLocalNetwork({ dir })
  onEnd(close)
  const account = net.phone.createAccount()
  net.phone.present(account, { nickname: 'Mary', avatar: 'builtin:animals-03' })
  const { desktop, start } = await openDesk(net, onEnd, 2)
  const { page, write } = await start()
  await signIn(net, account, page)

  const open = (name: string) =>
    page
      .locator('.conversation-row')
      .filter({ has: page.getByText(name, { exact: true }) })
      .click()
  const said = (text: string) => page.locator('.message', { hasText: text }).last().waitFor()
  await open('Ada')
  await page.getByRole('button', { name: '加入群聊' }).click()
  await page.getByRole('dialog').getByRole('button', { name: '加入群聊' }).click()
  await said('Tea is served')
  await write('Hello, everybody!')
  await said('That makes')

  await page.getByRole('button', { name: '联系人', exact: true }).click()
  await page.getByRole('button', { name: '新建联系人' }).click()
  await page.getByRole('textbox', { name: '搜索 DID / 用户名' }).fill('charles')
  await page.getByRole('button', { name: /charles/ }).click()
  await page.getByRole('button', { name: '发消息' }).click()
  await write('Do you count everything?')
  await said('That makes')

  await page.getByRole('button', { name: '对话', exact: true }).click()
  await open('Ada')
  const view = join(desktop.home, 'view.png')
  writeFileSync(view, await sharp(Buffer.from(VIEW)).resize(900).png().toBuffer())
  await dropOnChat(page, view)
  await page.getByRole('dialog').getByRole('textbox').fill('Good morning from my window')
  await page.getByRole('dialog').getByRole('button', { name: '发送' }).click()
  await said('The same by night')
  await page.locator('.chat-banner button').last().click()
  await page.locator('.media-tile').last().click()
  await write('Lovely! Is that the moon?')
  await said('You wrote')
  await page.mouse.move(0, 0)
  return page.screenshot()
}

try {
  const picture = await takePicture()
  mkdirSync('docs', { recursive: true })
  await sharp(picture).png({ palette: true, effort: 10 }).toFile(PICTURE)
  console.log(`See ${PICTURE}`)
} finally {
  for (const close of closing.reverse()) await close()
}
process.exit()
