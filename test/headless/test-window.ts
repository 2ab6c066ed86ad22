import { EventEmitter } from 'node:events'
import type { Host } from '../../src/bridge/clients/transport.ts'
import { TestPage } from '../../src/main/ipc/testing/desktop.ts'
import type { Frame, Ipc, Page, WindowEvents } from '../../src/shell/index.ts'

const copy = <T>(value: T): T => (value === undefined ? value : JSON.parse(JSON.stringify(value)))

/** What the program knows of its window; the test is the user who turns to it and away. */
class TestWindow extends EventEmitter<WindowEvents> {
  readonly page = new TestPage() as TestPage & Page
  destroyed = false
  visible = true
  minimized = false
  maximized = false
  fullScreen = false
  focused = true
  /** Gets all that the page is told. */
  hears?: (text: string) => void

  turn(focused: boolean): void {
    this.focused = focused
    this.emit(focused ? 'focus' : 'blur')
  }
}

/** Requests and events as through the shell: by copies of plain data. */
export function createTestWindow(): { window: TestWindow; ipc: Ipc; host: Host } {
  const window = new TestWindow()
  const handlers = new Map<string, Parameters<Ipc['handle']>[1]>()
  const events = new EventEmitter().setMaxListeners(0)

  function tell<T>(value: T): T {
    window.hears?.(JSON.stringify(value) ?? '')
    return copy(value)
  }

  return {
    window,
    ipc: {
      handle: (channel, handler) => void handlers.set(channel, handler),
      remove: (channel) => void handlers.delete(channel),
      post: (_, channel, event) => void events.emit(channel, tell(event)),
    },
    host: {
      async invoke(channel, request) {
        const frame: Frame = window.page.mainFrame
        return tell(await handlers.get(channel)?.(frame, copy(request)))
      },
      listen(channel, listener) {
        events.on(channel, listener)
        return () => void events.off(channel, listener)
      },
    },
  }
}
