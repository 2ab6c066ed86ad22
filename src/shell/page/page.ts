import { EventEmitter } from 'node:events'
import { readFile } from 'node:fs/promises'
import type { Frame, Page, PageEvents, WindowOptions } from '../api.ts'
import type { Engine, EnginePage, Payload } from '../engine/index.ts'
import { type Frames, trackFrames } from './frames.ts'
import { type MayClose, secureContents } from './guards.ts'
import { createHiddenRunner } from './hidden.ts'
import type { IpcHub } from './ipc.ts'
import { type HandleNote, receiveNotes } from './notes.ts'
import { type RequestRules, ruleRequests } from './requests.ts'
import { isSandboxed } from './sandbox.ts'
import { installScripts } from './scripts/install.ts'

export interface PageOptions extends Pick<WindowOptions, 'bridge' | 'frame' | 'menu' | 'switches'> {
  readonly engine: Engine
  readonly shellVersion: string
  readonly rules: RequestRules
  readonly hub: IpcHub
  readonly mayClose: MayClose
  onPainted(): void
  onHandle(note: HandleNote): void
}

/** A page that draws nothing gets its window all the same, so that it can be closed. */
const BLANK_MS = 1000

let lastId = 0

const textOf = ({ args }: Payload<'Runtime.consoleAPICalled'>): string =>
  args.map(({ value, description }) => String(value ?? description)).join(' ')

export class ProgramPage extends EventEmitter<PageEvents> implements Page {
  readonly id = ++lastId
  readonly runHidden: Page['runHidden']
  readonly #attached: Promise<{ session: EnginePage; navigate(url: string): Promise<void> }>
  readonly #onPainted: () => void
  #frames: Frames | undefined
  #destroyed = false

  constructor(options: PageOptions) {
    super()
    let isPainted = false
    this.#onPainted = () => {
      if (!isPainted) options.onPainted()
      isPainted = true
    }
    this.runHidden = createHiddenRunner(options.engine.openHidden, this.id, options.rules)
    this.#attached = this.#attach(options)
    this.#attached.catch(() => {}) // `load` tells
  }

  get destroyed(): boolean {
    return this.#destroyed
  }

  get mainFrame(): Frame | undefined {
    return this.#frames?.mainFrame()
  }

  async load(url: string): Promise<void> {
    const { navigate } = await this.#attached
    await navigate(url)
    setTimeout(this.#onPainted, BLANK_MS).unref()
  }

  /** Puts an empty page where the process is gone: the engine's own would have a button that answers. */
  async clear(): Promise<void> {
    const { session, navigate } = await this.#attached
    const { targetInfo } = await session.send('Target.getTargetInfo')
    await navigate('about:blank')
    const expression = `document.title = ${JSON.stringify(targetInfo.title)}`
    await session.send('Runtime.evaluate', { expression })
  }

  /** Brings the window forward as well. */
  async focus(): Promise<void> {
    const { session } = await this.#attached
    await session.send('Page.bringToFront')
  }

  /** The window is gone, and the page's process with it. */
  destroy(): void {
    if (this.#destroyed) return
    this.#destroyed = true
    this.#frames?.forgetAll()
    this.emit('destroyed')
  }

  async #attach(options: PageOptions) {
    const { engine, rules, hub, switches, shellVersion, mayClose } = options
    const session = await engine.page
    const frames = trackFrames(session, this, () => this.emit('navigated'))
    const { isLoading, navigate } = secureContents(session, mayClose)
    const mayNavigate = (frameId: string) => frameId === session.targetId && isLoading()
    this.#frames = frames
    ruleRequests(session, { rules, pageId: this.id, mayNavigate })
    receiveNotes(session, { ...options, page: this, frames, hub })
    this.#report(engine, session, frames)
    session.on('Page.lifecycleEvent', ({ frameId, name }) => {
      if (frameId === session.targetId && name === 'firstPaint') this.#onPainted()
    })

    const running = Promise.all([
      session.send('Runtime.enable'),
      // Or the page's first `new Error` has its whole script compiled again, to describe the stack.
      session.send('Runtime.setMaxCallStackSizeToCapture', { size: 0 }),
    ])
    const install = async () => {
      const [sandboxed, bridge] = await Promise.all([
        running.then(() => isSandboxed(engine.browser)),
        this.#readBridge(options.bridge),
      ])
      const facts = { platform: process.platform, shellVersion, sandboxed, switches }
      await installScripts(session, { ...options, facts, bridge })
    }
    // All at once: each answer waits for an engine that is busy starting.
    await Promise.all([
      session.send('Page.enable'),
      session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      session.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
      session.send('Page.setDownloadBehavior', { behavior: 'deny' }),
      install(),
    ])
    return { session, navigate }
  }

  async #readBridge(path: string): Promise<string> {
    try {
      return await readFile(path, 'utf8')
    } catch (error) {
      this.emit('bridgeFailed', { path, message: `${error}` })
      return ''
    }
  }

  #report(engine: Engine, session: EnginePage, frames: Frames): void {
    session.on('Runtime.consoleAPICalled', (call) => this.emit('console', textOf(call)))
    engine.browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
      if (targetId !== session.targetId) return
      frames.forgetAll()
      this.emit('gone', { reason: status, exitCode: errorCode })
    })
  }
}
