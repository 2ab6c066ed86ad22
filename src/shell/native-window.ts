import type { WindowOptions } from './api.ts'
import type { HandleNote } from './page/index.ts'

export interface WindowState {
  readonly visible: boolean
  readonly minimized: boolean
  readonly maximized: boolean
  readonly fullScreen: boolean
  readonly focused: boolean
}

/** The frame that the desktop keeps around the page. */
export interface NativeWindow {
  /** By which other programs of the system know it. */
  readonly id: string
  show(): void
  hide(): void
  minimize(): void
  restore(): void
  setMaximized(value: boolean): void
  setFullScreen(value: boolean): void
  focus(): void
  /** The pointer on what moves or resizes the window. */
  handle(note: HandleNote): void
}

export type WindowLook = Omit<WindowOptions, 'bridge' | 'menu' | 'switches'>

/**
 * Takes hold of the window that the engine's process opens, and hides it until `show`. Every change
 * of its state is told, whoever made it.
 */
export type AdoptWindow = (
  pid: number,
  look: WindowLook,
  onState: (state: WindowState) => void,
) => Promise<NativeWindow>
