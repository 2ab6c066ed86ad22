import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { paintedAt } from '../../tools/desktop/drive-page.ts'
import { eventually, onDesktop } from './testing/launch.ts'

const BODY = `<style>:root { --window-menu-start: 200px } body { margin: 0 }
  header { height: 32px; app-region: drag; user-select: none }
  button { app-region: no-drag; float: left }</style>
  <header><button>menu</button></header><input autofocus value="text">
  <dialog onkeydown="console.log(event.key)"><button>close</button></dialog>
  <script>addEventListener('mousedown', () => console.log('pressed'), true)</script>`

/** The engine drops what a person does to a page that it hasn't drawn yet. */
async function drawnPage(program: { page(): Promise<Page> }): Promise<Page> {
  const page = await program.page()
  await paintedAt(page)
  await page.waitForSelector('input:focus')
  return page
}

onDesktop('lets the page move its window, and gives the program F10', async (desktop) => {
  const program = await desktop.start()
  await program.run(async ({ open, heard, listen }, body) => {
    const items = [
      { label: '打开', click: () => heard.push('opened') },
      'separator' as const,
      { label: '退出', click: () => heard.push('quit') },
    ]
    const { window } = await open(body, '', { menu: { label: '应用', items } })
    listen('focus', 'maximize')
    window.page.on('console', (text) => heard.push(text))
    window.show()
  }, BODY)
  const page = await drawnPage(program)
  async function expectHeard(...expected: string[]): Promise<void> {
    await eventually(async () => expect(await program.run(({ heard }) => heard)).toEqual(expected))
    await program.run(({ heard }) => heard.splice(0))
  }
  const place = async () => (await desktop.sh('wmctrl -lG')).split(/ +/).slice(2, 6).map(Number)
  async function drag([x, y]: number[], [byX, byY]: number[], expected: number[]): Promise<void> {
    await desktop.sh(`xdotool mousemove ${x} ${y} mousedown 1`)
    await expectHeard('pressed')
    const [toX, toY] = [x + byX, y + byY]
    await eventually(async () => {
      // A hand is never quite still.
      await desktop.sh(`xdotool mousemove ${toX - 1} ${toY} mousemove ${toX} ${toY}`)
      expect(await place()).toEqual(expected)
    })
    await desktop.sh('xdotool mouseup 1')
  }

  await expectHeard('focus')
  const [x, y, width, height] = await place()
  const [onButton, onTitle, onEdge] = [
    [x + 10, y + 10],
    [x + 600, y + 10],
    [x + 41, y + 300],
  ]
  await drag(onButton, [70, 70], [x, y, width, height])
  await drag(onTitle, [40, 30], [x + 40, y + 30, width, height])
  await page.focus('input')
  await drag(onEdge, [100, 0], [x + 140, y + 30, width - 100, height])
  expect(await page.evaluate('document.activeElement.matches("input")')).toBe(true)

  const isOpen = (open: boolean) =>
    eventually(async () => {
      expect(await page.evaluate('document.activeElement.matches("div")')).toBe(open)
    })
  async function quitByMenu(): Promise<void> {
    await desktop.sh('xdotool key F10')
    await isOpen(true)
    await desktop.sh('xdotool key Escape')
    await isOpen(false)
    await desktop.sh('xdotool key F10')
    await isOpen(true)
    await desktop.sh('xdotool key Down key Return')
    await expectHeard('quit')
  }
  await quitByMenu()

  await page.focus('input')
  await desktop.sh(`xdotool mousemove ${x + 360} ${y + 46} click 1`)
  await isOpen(true)
  await expectHeard('pressed')
  await desktop.sh('xdotool click 1')
  await page.waitForSelector('input:focus')
  await desktop.sh('xdotool click 1')
  await isOpen(true)
  await desktop.sh(`xdotool mousemove ${x + 370} ${y + 136} click 1`)
  await expectHeard('pressed', 'pressed', 'pressed', 'quit')

  // A modal dialog holds up the page, but not the window around it.
  await page.evaluate('document.querySelector("dialog").showModal()')
  await quitByMenu()
  await desktop.sh(`xdotool mousemove ${x + 400} ${y + 300}`)
  await page.waitForSelector('dialog > div', { state: 'attached' })
  await desktop.sh(`xdotool mousemove ${x + 360} ${y + 46} click 1`)
  await isOpen(true)
  await desktop.sh('xdotool key Escape')
  await expectHeard('pressed')
  await drag([x + 141, y + 300], [50, 0], [x + 190, y + 30, width - 150, height])
  await page.evaluate('document.querySelector("dialog:modal").remove()')
  await desktop.sh(`xdotool mousemove ${x + 600} ${y + 40}`)
  await page.waitForSelector('html > div + div', { state: 'attached' })
  await drag([x + 191, y + 300], [-50, 0], [x + 140, y + 30, width - 100, height])

  // Clicks that a busy server takes in one millisecond are no double click: asking it parts them.
  const click = 'mousedown 1 mouseup 1 getmouselocation sleep 0.01'
  await desktop.sh(`xdotool mousemove ${x + 600} ${y + 40} ${click} ${click}`)
  await expectHeard('pressed', 'pressed', 'maximize')
  // The middle of the title bar stays under the pointer.
  const [wide] = (await place()).slice(2)
  const left = wide / 2 + 40 - (width - 100) / 2
  await drag([wide / 2, 10], [40, 50], [left, 50, width - 100, height])
})

onDesktop('keeps the keys of the engine from doing anything but editing', async (desktop) => {
  const program = await desktop.start()
  await program.run(async ({ open, listen }, body) => {
    const { window } = await open(body)
    listen('focus', 'close', 'enterFullScreen')
    window.show()
  }, BODY)
  const page = await drawnPage(program)
  await eventually(async () => expect(await program.run(({ heard }) => heard)).toEqual(['focus']))
  await page.evaluate('addEventListener("keydown", ({ key }) => (window.keys ??= []).push(key))')

  await desktop.sh(`for key in ctrl+w ctrl+t ctrl+n ctrl+shift+n ctrl+p ctrl+r ctrl+u ctrl+f ctrl+j \\
    ctrl+shift+i F1 F3 F5 F6 F7 F11 F12 alt+Left alt+Home ctrl+shift+w \\
    shift+Escape ctrl+shift+Delete ctrl+plus ctrl+minus ctrl+plus XF86Back XF86Refresh XF86HomePage; do xdotool key $key; done`)
  const [WHEEL_UP, MOUSE_BACK] = [4, 8]
  const [x, y] = (await desktop.sh('wmctrl -lG')).split(/ +/).slice(2, 4).map(Number)
  // Over the field, which keeps the focus then.
  await desktop.sh(`xdotool mousemove ${x + 50} ${y + 42} click ${MOUSE_BACK}`)
  await desktop.sh('xdotool keydown ctrl')
  await paintedAt(page) // nobody turns the wheel in the very instant of the key
  await desktop.sh(`xdotool click ${WHEEL_UP} keyup ctrl`)
  await desktop.sh('xdotool key ctrl+a ctrl+x n e w ctrl+v')

  await eventually(async () => {
    expect(await page.evaluate('document.querySelector("input").value')).toBe('newtext')
  })
  expect(await page.evaluate('devicePixelRatio')).toBe(1)
  expect(await page.evaluate('window.keys')).toEqual(expect.arrayContaining(['w', 'F5', 'F12']))
  expect(await program.run(({ heard }) => heard)).toEqual(['focus'])
  expect(await desktop.sh('wmctrl -l')).toMatch(/^.* Quorl$/)
})

onDesktop('tells the bridge where dropped files lie', async (desktop) => {
  const program = await desktop.start()
  const file = join(desktop.home, 'dropped 文件.txt')
  writeFileSync(file, 'text')
  await program.run(async ({ open, heard }) => {
    const { window } = await open(
      '<body ondragover="event.preventDefault()"><p>page</p>',
      `addEventListener('drop', async (event) => {
        const made = new File(['x'], 'made')
        event.preventDefault()
        console.log(JSON.stringify(await host.pathsOf([...event.dataTransfer.files, made])))
      })`,
    )
    window.page.on('console', (text) => heard.push(text))
  })
  const page = await program.page()
  const session = await page.context().newCDPSession(page)
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    const data = { items: [], files: [file], dragOperationsMask: 1 }
    await session.send('Input.dispatchDragEvent', { type, x: 20, y: 20, data })
  }

  await eventually(async () => expect(await program.run(({ heard }) => heard)).toHaveLength(1))
  const [paths] = await program.run(({ heard }) => heard)
  expect(JSON.parse(paths)).toEqual([file, ''])
})
