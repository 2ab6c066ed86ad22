import { startServiceNetwork } from '@quorl/dev-network'
import sharp from 'sharp'
import { expect, it, onTestFinished } from 'vitest'
import { PATIENCE } from './screen.ts'
import { seat } from './two-people.ts'

const plain = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: 'red' } })

/** A picture of the program's own, in place of one that cannot be shown. */
const BUILT_IN = 82

it('shows pictures of all kinds, and harmless ones in place of the others', async () => {
  const net = await startServiceNetwork()
  onTestFinished(net.close)
  const { page, account } = await seat(net, onTestFinished)
  const photo = await plain(300, 200).jpeg().toBuffer()
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="640" height="640">
    <script>document.title = 'taken'</script><rect width="640" height="640" fill="red"/></svg>`
  // Ten million shapes in two kilobytes.
  const groups = Array.from({ length: 7 }, (_, level) => {
    const below = `<use href="#a${level}"/>`.repeat(10)
    return `<g id="a${level + 1}">${below}</g>`
  })
  const endless = `<svg xmlns="http://www.w3.org/2000/svg"><path id="a0"/>${groups.join('')}</svg>`
  const avatars: [name: string, avatar: Uint8Array | string, width: number][] = [
    ['endless', Buffer.from(endless), BUILT_IN],
    ['photo', photo, 300],
    ['webp', await plain(64, 64).webp().toBuffer(), 64],
    ['drawing', Buffer.from(drawing), 512],
    ['large', await plain(3000, 1500).png().toBuffer(), 512],
    ['too large', await plain(9000, 9000).png().toBuffer(), BUILT_IN],
    ['damaged', photo.subarray(0, 400), BUILT_IN],
    ['never stored', `avatar/${'0'.repeat(64)}`, BUILT_IN],
    ['unknown', 'builtin:nobody-01', BUILT_IN],
    ['no text', '\ud800', BUILT_IN],
  ]
  for (const [nickname, avatar] of avatars) {
    const peer = net.phone.createAccount()
    net.phone.present(peer, { nickname, avatar })
    net.phone.addContact(account, peer.did)
  }

  await page.getByRole('button', { name: '联系人' }).click()
  const widthOf = (name: string) =>
    page
      .locator('.contact-row', { hasText: new RegExp(`^${name}`) })
      .locator('img')
      .evaluate((picture: HTMLImageElement) => picture.naturalWidth)
  for (const [name, , width] of avatars) {
    await expect.poll(() => widthOf(name), { ...PATIENCE, message: name }).toBe(width)
  }

  const load = (url: string) =>
    page.evaluate((url) => {
      const picture = new Image()
      picture.src = url
      return picture.decode().then(
        () => picture.naturalWidth,
        () => 'refused',
      )
    }, url)
  const own = `quorl-avatar://${account.did.slice(7)}/builtin/clay-01`
  expect(await load(own)).toBe(BUILT_IN)
  expect(await load(own.replace(/[0-9a-f]{32}/, 'a'.repeat(32)))).toBe('refused')
}, 180_000)
