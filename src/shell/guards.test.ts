import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect } from 'vitest'
import { onDesktop } from './testing/launch.ts'

onDesktop('lets no request of the page out, whichever way it is made', async (desktop) => {
  const program = await desktop.start()

  const port = await program.run(async ({ open, heard }) => {
    const { createServer } = process.getBuiltinModule('node:net')
    const { createSocket } = process.getBuiltinModule('node:dgram')
    const server = createServer((socket) => {
      heard.push('connection')
      socket.destroy()
    })
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
    const { port } = server.address() as { port: number }
    createSocket('udp4', () => heard.push('datagram')).bind(port, '127.0.0.1')
    // Without a policy, so that nothing but the shell stands in the way.
    await open('<div id="tries"></div>', '', {}, '')
    return port
  })
  const page = await program.page()
  const outcomes = await page.evaluate(async (port) => {
    const url = `http://127.0.0.1:${port}/`
    const outcome = (element: Element) =>
      new Promise((resolve) => {
        element.addEventListener('load', () => resolve('loaded'))
        element.addEventListener('error', () => resolve('refused'))
        document.body.append(element)
      })
    const make = (name: string, attributes: object) =>
      outcome(Object.assign(document.createElement(name), attributes))
    const refused = () => 'refused'
    const worker = `fetch('${url}').then(() => postMessage('loaded'), () => postMessage('refused'))`
    const socket = (target: EventTarget) =>
      new Promise((resolve) => {
        target.addEventListener('open', () => resolve('loaded'))
        target.addEventListener('error', () => resolve('refused'))
      })
    navigator.sendBeacon(url, 'x')
    document.head.append(
      Object.assign(document.createElement('link'), { rel: 'preconnect', href: url }),
    )
    const peer = new RTCPeerConnection({ iceServers: [{ urls: `stun:127.0.0.1:${port}` }] })
    peer.createDataChannel('x')
    await peer.setLocalDescription()
    return {
      image: await make('img', { src: url }),
      script: await make('script', { src: url }),
      style: await make('link', { rel: 'stylesheet', href: url }),
      media: await make('video', { src: url }),
      font: await new FontFace('x', `url(${url})`).load().then(() => 'loaded', refused),
      fetch: await fetch(url).then(() => 'loaded', refused),
      events: await socket(new EventSource(url)),
      socket: await socket(new WebSocket(url.replace('http', 'ws'))),
      file: await fetch('file:///etc/hostname').then(() => 'loaded', refused),
      neighbour: await make('img', { src: 'bridge.js' }),
      worker: await new Promise((resolve) => {
        const source = URL.createObjectURL(new Blob([worker]))
        new Worker(source).addEventListener('message', ({ data }) => resolve(data))
      }),
    }
  }, port)

  expect(new Set(Object.values(outcomes))).toEqual(new Set(['refused']))
  // The program itself is heard, so the page would have been.
  const connections = await program.run(async ({ heard }, port) => {
    await fetch(`http://127.0.0.1:${port}/`).catch(() => {})
    return heard
  }, port)
  expect(connections).toEqual(['connection'])
})

onDesktop('stays on its page and opens no other', async (desktop) => {
  const program = await desktop.start()
  const url = await program.run(async ({ open, listen }) => {
    const { url } = await open(
      `<a href="mailto:a@b">mail</a><a href="page.html?2" target="_blank">new</a>
      <form action="page.html?3"></form><iframe></iframe>`,
      '',
      {},
      '',
    )
    listen('close', 'closed')
    return url
  })
  const page = await program.page()

  const tries = [
    "location.href = 'page.html?1'",
    "location.href = 'about:blank'",
    "location.href = URL.createObjectURL(new Blob(['x'], { type: 'text/html' }))",
    'location.reload()',
    'document.forms[0].submit()',
    "document.querySelector('a').click()",
    "document.querySelector('[target]').click()",
    "document.querySelector('iframe').src = 'page.html'",
    "window.open('page.html')",
  ]
  for (const script of tries) {
    await page.evaluate(`window.mark = 1; ${script}; 0`)
    // The engine asks the program before it moves, so a question of its own comes after.
    await page.evaluate('new Promise((resolve) => setTimeout(resolve, 50))')
    expect(await page.evaluate('[location.href, window.mark, frames.length]'), script).toEqual([
      url,
      1,
      1,
    ])
  }

  expect(page.context().pages()).toHaveLength(1)
  expect(await page.evaluate('frames[0].location.href')).toBe('about:blank')
  expect(await program.run(({ heard }) => heard)).toEqual([])
})

onDesktop('grants nothing that a page could ask for', async (desktop) => {
  const program = await desktop.start()
  await program.run(({ open }) => open('<p>page</p>').then(() => {}))
  const page = await program.page()

  const states = await page.evaluate(async () => {
    const names = ['camera', 'microphone', 'geolocation', 'notifications', 'clipboard-read', 'midi']
    const states = names.map(async (name) => {
      const { state } = await navigator.permissions.query({ name: name as PermissionName })
      return [name, state]
    })
    const refusal = ({ name }: Error) => name
    return {
      ...Object.fromEntries(await Promise.all(states)),
      screen: await navigator.mediaDevices?.getDisplayMedia().then(() => 'granted', refusal),
      position: await new Promise((resolve) =>
        navigator.geolocation.getCurrentPosition(resolve, ({ code }) => resolve(code)),
      ),
    }
  })

  expect(states).toEqual({
    camera: 'denied',
    microphone: 'denied',
    geolocation: 'denied',
    notifications: 'denied',
    'clipboard-read': 'denied',
    midi: 'denied',
    screen: 'NotAllowedError',
    position: 1,
  })
})

onDesktop(
  'leaves nothing of a page on the disk: no text, no download, no crash report',
  async (desktop) => {
    const program = await desktop.start()
    await program.run(async ({ open }) => {
      const { window } = await open(
        `<textarea></textarea><script>
      const link = Object.assign(document.createElement('a'), { download: 'loot' })
      link.href = URL.createObjectURL(new Blob(['loot']))
      link.click()
      </script>`,
        '',
        {},
        '',
      )
      window.show()
    })
    const page = await program.page()
    await page.fill('textarea', 'my private draft')
    // The engine notes what a page holds when it moves, and saves that when it ends at the latest.
    await page.evaluate("history.pushState(0, '', '#on')")
    await program.run(({ window }) => {
      window.page.load('chrome://crash').catch(() => {})
      return new Promise((resolve) => window.page.once('gone', resolve))
    })
    program.child.kill('SIGTERM')
    await program.exited

    const files = readdirSync(desktop.home, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ parentPath, name }) => join(parentPath, name))
    const drafts = (['utf8', 'utf16le'] as const).map((form) => Buffer.from('private draft', form))
    const holdsDraft = (file: string) => drafts.some((draft) => readFileSync(file).includes(draft))
    expect(files.filter((file) => /loot|\.dmp$/.test(file) || holdsDraft(file))).toEqual([])
  },
)
