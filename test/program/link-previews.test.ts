import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, it, onTestFinished } from 'vitest'
import { aliceAndBob } from './two-people.ts'

const PAGE = `<meta property="og:title" content="A walk in the hills">
  <meta name="description" content="Twelve kilometres, and a hut on the way">`

it('shows the card of a link in both windows', { timeout: 300_000 }, async () => {
  const server = createServer((_, response) =>
    response.setHeader('content-type', 'text/html').end(PAGE),
  )
  onTestFinished(() => void server.close())
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const url = `http://a.example:${(server.address() as AddressInfo).port}/walk`

  const { alice, bob } = await aliceAndBob(onTestFinished)
  await Promise.all([alice.openChat(), bob.openChat()])
  await alice.composer.fill(`Tomorrow? ${url}`)
  await alice.composer.press('Enter')
  for (const { page } of [alice, bob]) {
    const message = page.locator('.message').last()
    await message.getByText('A walk in the hills').waitFor()
    await expect.poll(() => message.innerText()).toContain('a.example')
    expect(await message.innerText()).not.toContain('已编辑')
  }
})
