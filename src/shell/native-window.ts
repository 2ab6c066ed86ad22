import type { WindowOptions } from './api.ts'
import type { HandleNote } from './page/index.ts'

export interface WindowState {
  readonly visible: boolean
  readonly minimized: boolean
  readonly maximized: boolean
  readonly fullScreen: boolean
  readonly focused: boolean
}

export const HIDDEN: WindowState = {
  visible: false,
  minimized: false,
  maximized: false,
  fullScreen: false,
  focused: false,
}

/** The frame that the desktop keeps around the page. */
export interface NativeWindow {
  /** By which other programs of the system know it. */
  readonly id: string
  /** Both settle once the desktop has done it. Until then no other command may be given. */
  show(): Promise<void>
  hide(): Promise<void>
  minimize(): void
  restore(): void
  setMaximized(value: boolean): void
  setFullScreen(value: boolean): void
  focus(): void
  /** Has the desktop draw title bar and borders from now on. */
  addFrame(): void
  /** The pointer on what moves or resizes the window. */
  handle(note: HandleNote): void
}

export type WindowLook = Omit<WindowOptions, 'bridge' | 'menu' | 'switches'>

export interface Adoption {
  /** The engine's process. */
  readonly pid: number
  readonly look: WindowLook
  /** How many pixels of the screen the engine draws for one of the look's. */
  readonly scale: Promise<number>
  /** Every change of the state is told, whoever made it. */
  onState(state: WindowState): void
  /** The window is gone: whatever still waits for it fails. */
  readonly signal: AbortSignal
}

/** Takes hold of the window that the engine opens, or has opened, and hides it until `show`. */
export type AdoptWindow = (adoption: Adoption) => Promise<NativeWindow>
