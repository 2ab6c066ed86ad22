import { expect } from 'vitest'
import { onDesktop } from './testing/launch.ts'

onDesktop('knows a caller by its document and the exact URL that this shows', async (desktop) => {
  const program = await desktop.start()
  const url = await program.run(async ({ shell, open, heard }) => {
    const frames: object[] = []
    shell.ipc.handle('who', (frame) => {
      if (!frames.includes(frame)) frames.push(frame)
      const { mainFrame } = frame.page
      heard.push(`${frames.indexOf(frame)} ${frame === mainFrame} ${frame.url.split('/').at(-1)}`)
    })
    const bridge = "host.expose('who', () => host.invoke('who'))"
    const { window, url } = await open('<iframe srcdoc="<p>inner</p>"></iframe>', bridge)
    window.page.on('navigated', () => heard.push('navigated'))
    return url
  })
  const page = await program.page()

  await page.evaluate('who()')
  await page.evaluate("history.pushState(0, '', '#there'); who()")
  // Sub-frames get no bridge. One that reached its binding all the same would be told apart.
  expect(await page.evaluate('typeof frames[0].who')).toBe('undefined')
  const session = await page.context().newCDPSession(page)
  const { frameTree } = await session.send('Page.getFrameTree')
  const frameId = frameTree.childFrames?.[0].frame.id ?? ''
  const worldName = 'quorl-bridge'
  const world = await session.send('Page.createIsolatedWorld', { frameId, worldName })
  await session.send('Runtime.evaluate', {
    contextId: world.executionContextId,
    expression: `hostNote('{"kind":"call","id":1,"channel":"who"}')`,
  })
  const isGone = await program.run(async ({ window }, url) => {
    const frame = window.page.mainFrame
    await window.page.load(url)
    return frame?.gone
  }, url)
  await page.evaluate('who()')

  expect(isGone).toBe(true)
  expect(await program.run(({ heard }) => heard)).toEqual([
    '0 true page.html',
    'navigated',
    '0 true page.html#there',
    '1 false about:srcdoc',
    'navigated',
    '2 true page.html',
  ])
})
