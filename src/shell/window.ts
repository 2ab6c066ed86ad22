import { EventEmitter } from 'node:events'
import type { ShellWindow, WindowEvents, WindowOptions } from './api.ts'
import type { Engine } from './engine/index.ts'
import { ShellError } from './errors.ts'
import { type AdoptWindow, HIDDEN, type NativeWindow, type WindowState } from './native-window.ts'
import { type PageOptions, ProgramPage } from './page/index.ts'

export interface WindowPorts extends Pick<PageOptions, 'hub' | 'rules' | 'shellVersion'> {
  readonly engine: Engine
  readonly adoptWindow: AdoptWindow
}

/** The notice for each property of the state that changed. */
const NOTICES = {
  visible: ['hide', 'show'],
  minimized: ['restore', 'minimize'],
  maximized: ['unmaximize', 'maximize'],
  fullScreen: ['leaveFullScreen', 'enterFullScreen'],
  focused: ['blur', 'focus'],
} as const satisfies Record<keyof WindowState, readonly (keyof WindowEvents)[]>

/** For so long after a close that was answered with no, the engine may still bring the window forward. */
const ENGINE_MS = 1000

/** Asked of the empty page that the engine starts with, which always answers. */
async function scaleOf({ page }: Engine): Promise<number> {
  const { result } = await (await page).send('Runtime.evaluate', { expression: 'devicePixelRatio' })
  return result.value
}

/** A window and the engine that draws its page: one ends with the other. */
export class ProgramWindow extends EventEmitter<WindowEvents> implements ShellWindow {
  readonly page: ProgramPage
  readonly #engine: Engine
  readonly #native: Promise<NativeWindow>
  readonly #life = new AbortController()
  #lastCommand: Promise<unknown>
  #state = HIDDEN
  #comesForwardUntil = 0
  /** Until it is minimised again, nothing that is told of it counts. */
  #goesBack = false

  constructor(options: WindowOptions, { engine, adoptWindow, ...ports }: WindowPorts) {
    super()
    this.#engine = engine
    const scale = scaleOf(engine)
    scale.catch(() => {}) // nobody asks for it where the program ends while it starts
    this.#native = adoptWindow({
      pid: engine.pid,
      look: options,
      scale,
      onState: (state) => this.#follow(state),
      signal: this.#life.signal,
    })
    this.#lastCommand = this.#native.catch(() => {})
    this.page = new ProgramPage({
      ...options,
      ...ports,
      engine,
      mayClose: (answered) => {
        this.#lastCommand = this.#lastCommand.then(async () => {
          await answered
          this.#comesForwardUntil = performance.now() + ENGINE_MS
        })
        return this.#mayClose()
      },
      onPainted: () => this.emit('ready'),
      onHandle: (note) => this.#act((native) => native.handle(note)),
    })
    this.page.once('gone', () => this.#replaceLostPage().catch(() => {}))
    void engine.ended.then(() => this.#finish())
  }

  get destroyed(): boolean {
    return this.#life.signal.aborted
  }
  get visible(): boolean {
    return this.#state.visible
  }
  get minimized(): boolean {
    return this.#state.minimized
  }
  get maximized(): boolean {
    return this.#state.maximized
  }
  get fullScreen(): boolean {
    return this.#state.fullScreen
  }
  get focused(): boolean {
    return this.#state.focused
  }

  show(): void {
    this.#act((native) => native.show())
  }
  hide(): void {
    this.#act((native) => native.hide())
  }
  minimize(): void {
    this.#act((native) => native.minimize())
  }
  restore(): void {
    this.#comesForwardUntil = 0
    this.#goesBack = false
    this.#act((native) => native.restore())
  }
  maximize(): void {
    this.#act((native) => native.setMaximized(true))
  }
  unmaximize(): void {
    this.#act((native) => native.setMaximized(false))
  }
  setFullScreen(value: boolean): void {
    this.#act((native) => native.setFullScreen(value))
  }
  focus(): void {
    this.#act((native) => native.focus())
  }

  close(): void {
    if (!this.destroyed && this.#mayClose()) this.destroy()
  }

  destroy(): void {
    this.#finish()
    void this.#engine.end()
  }

  /** The page's process has ended, and with it the buttons that it drew. */
  async #replaceLostPage(): Promise<void> {
    this.#act((native) => native.addFrame())
    await this.page.clear()
    // Without the focus inside, keys would go past the page to the engine.
    const keepFocus = () => void (this.focused && this.page.focus().catch(() => {}))
    this.on('focus', keepFocus)
    keepFocus()
  }

  /** Commands take turns, so that `focus` right after `show` finds a window to give it to. */
  #act(command: (native: NativeWindow) => unknown): void {
    if (this.destroyed) throw new ShellError('ERR_SHELL_WINDOW', 'the window is destroyed')
    this.#lastCommand = this.#lastCommand
      .then(async () => command(await this.#native))
      .catch(() => {}) // the window has gone meanwhile, which `closed` tells
  }

  #mayClose(): boolean {
    const event = new Event('close', { cancelable: true })
    this.emit('close', event)
    return !event.defaultPrevented
  }

  #follow(state: WindowState): void {
    if (this.destroyed) return
    const before = this.#state
    const comesForward = before.minimized && state.visible && !state.minimized
    if (comesForward && performance.now() < this.#comesForwardUntil) {
      this.#comesForwardUntil = 0
      this.#goesBack = true
      this.minimize()
    }
    this.#goesBack &&= comesForward
    if (this.#goesBack) return
    this.#state = state
    for (const property of Object.keys(NOTICES) as (keyof WindowState)[]) {
      if (state[property] === before[property]) continue
      this.emit(NOTICES[property][state[property] ? 1 : 0])
    }
  }

  #finish(): void {
    if (this.destroyed) return
    this.#life.abort()
    this.page.destroy()
    this.emit('closed')
  }
}
