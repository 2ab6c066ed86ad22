import { randomBytes } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { expect, it, onTestFinished, vi } from 'vitest'
import { openWeb, PUBLIC } from '../../src/main/account/link-preview/testing/web.ts'
import { aliceAndBob, type Chat, eventually } from './chats.ts'

const PICTURE = randomBytes(2000)
const HOSTS = { 'a.example': [PUBLIC], 'inner.example': ['192.168.0.1'] }

/** Alice and Bob, on an internet whose pages say what the test wants, and who asked for them. */
async function chatters(pages: Readonly<Record<string, string | Buffer>>) {
  const asked: string[] = []
  const { web, reached } = await openWeb(HOSTS, ({ url = '' }, response) => {
    asked.push(url)
    if (url === '/inward') response.writeHead(302, { location: 'http://127.0.0.1/' })
    else if (pages[url]) response.setHeader('content-type', 'text/html')
    response.end(pages[url] ?? PICTURE)
  })
  return { ...(await aliceAndBob({ web })), asked, reached }
}

const newest = async (chat: Chat) => (await chat.rows()).at(-1)

it('shows the page that a text links to on both sides, and only its writer asks for it', async () => {
  const html = `<meta property="og:image" content="/picture"><title>All about it</title>`
  const { alice, bob, asked } = await chatters({ '/page': html })
  const url = 'http://a.example/page'
  const card = { linkPreview: { url, title: 'All about it' } }

  const [hello] = await alice.chat.rows()
  await alice.chat.run({ action: 'begin-reply', messageId: hello.id })
  await alice.chat.write(`see ${url}`)
  for (const { chat } of [alice, bob]) {
    const row = await eventually(async () => {
      const shown = await newest(chat)
      expect(shown).toMatchObject({ ...card, body: { text: `see ${url}` } })
      return shown
    })
    expect(row).not.toHaveProperty('editedAt')
    expect(row).toHaveProperty('reply')
  }
  expect(asked).toEqual(['/page', '/picture'])
  const [{ messages }] = bob.desk.core().messages.snapshot()
  const ref = messages.at(-1)?.linkPreview?.image
  const path = await bob.desk.data().attachmentMedia.obtain({ ref, mime: 'image/png' }, 'image')
  expect(readFileSync(path ?? '')).toEqual(PICTURE)
})

it('asks no page for the sake of a link that is only sent on', async () => {
  const title = (text: string) => `<title>${text}</title>`
  const { alice, bob, asked } = await chatters({ '/one': title('One'), '/two': title('Two') })
  const showsPreview = (title: string) =>
    eventually(async () =>
      expect(await newest(alice.chat)).toMatchObject({ linkPreview: { title } }),
    )
  await alice.chat.write('http://a.example/one')
  await showsPreview('One')
  const { id = '' } = (await newest(alice.chat)) ?? {}
  await alice.chat.forward(id)
  await eventually(async () => expect(await bob.chat.texts()).toHaveLength(3))
  await alice.chat.write('http://a.example/two')
  await showsPreview('Two')
  expect(asked).toEqual(['/one', '/two'])
})

it('sends links into the private network without following them', async () => {
  const html = `<meta property="og:image" content="http://inner.example/"><title>A</title>`
  const { alice, bob, asked, reached } = await chatters({ '/page': html })
  const warn = vi.spyOn(console, 'warn')
  onTestFinished(() => warn.mockRestore())
  const links = ['http://inner.example/', 'http://127.0.0.1:80/', 'http://a.example/inward']
  const texts = [...links, 'http://a.example/page']

  for (const text of texts) await alice.chat.write(text)
  await eventually(async () => expect((await bob.chat.texts()).slice(1)).toEqual(texts))
  await eventually(async () => expect(await newest(bob.chat)).toHaveProperty('linkPreview'))
  const refusals = () => warn.mock.calls.filter(([, code]) => code === 'ERR_PREVIEW_URL')
  await eventually(() => expect(refusals()).toHaveLength(texts.length))
  expect(asked.toSorted()).toEqual(['/inward', '/page'])
  expect(reached).toEqual([`${PUBLIC} 80`, `${PUBLIC} 80`])
})

it('reads the title of a page that is in an encoding of its own', async () => {
  const title = Buffer.from('d6d0cec4', 'hex')
  const page = [Buffer.from('<meta charset="gb2312"><title>'), title, Buffer.from('</title>')]
  const { alice } = await chatters({ '/page': Buffer.concat(page) })
  await alice.chat.write('http://a.example/page')
  const card = { linkPreview: { title: '中文' } }
  await eventually(async () => expect(await newest(alice.chat)).toMatchObject(card))
})
