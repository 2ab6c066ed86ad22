// A program that does what a test tells it, line by line: see `desktop.ts`.
import { once } from 'node:events'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { pathToFileURL } from 'node:url'
import {
  mediaUrl,
  type ShellWindow,
  startShell,
  systemLanguage,
  type WindowEvents,
  type WindowOptions,
} from '../index.ts'
import { overhear, own, pester, playPanel } from './panel.ts'

/** What the program's own pages carry. */
const POLICY = `default-src 'none'; script-src 'self' 'unsafe-inline';
  style-src 'self' 'unsafe-inline'; img-src 'self' quorl-avatar: quorl-media:;
  media-src quorl-media: https://quorl-media.invalid`

const profile = join(process.env.HOME ?? '', 'profile')
mkdirSync(profile, { recursive: true })
const engineSwitches = process.argv.slice(2)
const shell = await startShell({
  name: 'Quorl',
  id: 'quorl-desktop',
  icon: join(profile, 'icon.png'),
  profile,
  language: systemLanguage(['en', 'zh-Hant']),
  engineSwitches,
})

function answer(id: number, ok: boolean, value: unknown): void {
  console.log(JSON.stringify({ id, ok, value }))
}

if (!shell) {
  answer(0, false, 'second')
  process.exit()
}

const heard: string[] = []

function write(name: string, text: string): string {
  const file = join(profile, name)
  writeFileSync(file, text)
  return file
}

let last: ShellWindow | undefined

const program = {
  shell,
  /** The window that was opened last. */
  get window(): ShellWindow {
    if (!last) throw new Error('No window was opened yet.')
    return last
  },
  profile,
  mediaUrl,
  /** A connection of its own, to play the desktop's part. */
  openBus: async () => (await import('../linux/bus.ts')).sessionBus(),
  own,
  overhear,
  pester,
  playPanel,
  /** What `listen` has heard, in order. */
  heard,
  listen(...events: (keyof WindowEvents)[]) {
    for (const event of events) program.window.on(event, () => heard.push(event))
  },
  /** Opens a page of this body, which finds what the bridge script exposes. `said` is its first line. */
  async open(body: string, bridge = '', options: Partial<WindowOptions> = {}, policy = POLICY) {
    const head = `<!doctype html><meta http-equiv="Content-Security-Policy" content="${policy}">`
    const url = pathToFileURL(write('page.html', `${head}<title>Quorl</title>${body}`)).href
    shell.session.setFilter((request) => request.url === url)
    last = shell.createWindow({
      width: 1280,
      height: 832,
      minWidth: 960,
      minHeight: 600,
      frame: false,
      bridge: write('bridge.js', bridge),
      switches: ['--quorl-diagnostics'],
      ...options,
    })
    const said = once(last.page, 'console').then(([text]): string => text)
    await last.page.load(url)
    return { window: last, url, said }
  },
}

export type TestProgram = typeof program

answer(0, true, 'started')
for await (const line of createInterface(process.stdin)) {
  const { id, code, args } = JSON.parse(line)
  const run = new Function(`return ${code}`)()
  const work = async () => run(program, ...args)
  work().then(
    (value) => answer(id, true, value),
    (error) => answer(id, false, String(error?.stack ?? error)),
  )
}
