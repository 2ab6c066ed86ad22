/*
 * Defines what may be asked of the window and what it answers. The table of variants is the single
 * source of both the parser that runs and the request type, so an operation is added or changed
 * there and the two cannot drift apart.
 */
import type { BridgeResult } from '../contract/records.ts'
import { boolean, type Checked, parser, variants } from '../contract/rules.ts'

export interface WindowSnapshot {
  readonly platform: 'win32' | 'darwin' | 'linux'
  readonly maximized: boolean
  readonly fullScreen: boolean
  readonly focused: boolean
  readonly visible: boolean
  readonly minimized: boolean
  readonly closeBehavior: 'hide-to-tray' | 'minimize'
}

/**
 * An empty entry allows no further key: minimize with a value is refused, just as setMaximized is
 * without one or with 1.
 */
const isRequest = variants('operation', {
  getSnapshot: {},
  subscribe: {},
  unsubscribe: {},
  minimize: {},
  closeWindow: {},
  setMaximized: { value: boolean },
  setFullScreen: { value: boolean },
})

export type WindowRequest = Checked<typeof isRequest>
export const parseWindowRequest = parser(isRequest)

/** Calls never reject: a failure is an answer. */
export interface WindowClient {
  readonly capability: { readonly available: true }
  getSnapshot(): Promise<BridgeResult<WindowSnapshot>>
  subscribe(listener: (snapshot: WindowSnapshot) => void): Promise<() => void>
  minimize(): Promise<BridgeResult>
  setMaximized(value: boolean): Promise<BridgeResult>
  setFullScreen(value: boolean): Promise<BridgeResult>
  closeWindow(): Promise<BridgeResult>
}
