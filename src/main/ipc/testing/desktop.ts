/*
 * Runs the real registry and owner without a shell: handlers go into a map, events through an
 * emitter, and `ask` and `host` reach them as a page would. The owner comes first because the
 * registry is built on it, and the page is attached before anything is returned. The main frame
 * ties it together, since both requests and events are matched to a document by that object.
 */
import { EventEmitter } from 'node:events'
import { messageStateOf } from '@quorl/app-core/api'
import { onTestFinished } from 'vitest'
import type { Host } from '../../../bridge/clients/transport.ts'
import { type Channel, requestChannel, type WindowSnapshot } from '../../../bridge/index.ts'
import type { Frame, Ipc, Page, PageEvents } from '../../../shell/index.ts'
import { type DesktopIpcPorts, installDesktopIpc } from '../registry.ts'
import type { WindowController } from '../window-controller.ts'
import { BOB, openOwner } from './owner.ts'

export const ENTRY = 'file:///program/main.html'

const WINDOW: WindowSnapshot = {
  platform: 'linux',
  maximized: false,
  fullScreen: false,
  focused: true,
  visible: true,
  minimized: false,
  closeBehavior: 'minimize',
}

/**
 * `undefined` passes as it is, since JSON has no text for it and parsing would throw. Inside
 * objects such keys vanish: { ok: true, value: undefined } arrives as { ok: true }.
 */
const copy = <T>(value: T): T => (value === undefined ? value : JSON.parse(JSON.stringify(value)))

export class TestPage extends EventEmitter<PageEvents> {
  readonly id = 7
  destroyed = false
  mainFrame: Frame = this.frame(ENTRY)

  /**
   * Gives a new object each time. The registry compares frames by identity, so this one counts as
   * a sub-frame until it is made the main frame, even with the entry's address.
   */
  frame(url: string): Frame {
    return { page: this as unknown as Page, url, gone: false }
  }

  /** Another document takes the place of this one. */
  navigate(url = ENTRY): Frame {
    // Replaced before the event, so that listeners already find the new document in place.
    this.mainFrame = this.frame(url)
    this.emit('navigated')
    return this.mainFrame
  }
}

type Owner = DesktopIpcPorts['owner']

/** The registry with one window, reached as through the shell: by copies of plain data. */
export async function openDesktopIpc(ports?: (owner: Owner) => Partial<DesktopIpcPorts>) {
  const handlers = new Map<string, Parameters<Ipc['handle']>[1]>()
  const events = new EventEmitter()
  const { owner, core } = await openOwner()
  // Registers with the test that is running, so this function has to be called from within one.
  onTestFinished(owner.stop)

  const ipc = installDesktopIpc(
    {
      handle: (channel, handler) => void handlers.set(channel, handler),
      remove: (channel) => void handlers.delete(channel),
      // The frame goes along uncopied, because `host` tells by its identity whether the event is
      // for its document.
      post: (frame, channel, event) => void events.emit(channel, frame, copy(event)),
    },
    {
      owner,
      entryUrl: ENTRY,
      removalPending: () => false,
      hasPairLogin: false,
      features: [],
      ...ports?.(owner),
    },
  )
  const page = new TestPage()
  const controller: WindowController = {
    getSnapshot: () => WINDOW,
    subscribe(listener) {
      // Called before returning, as a subscription has to begin with the current state.
      listener(WINDOW)
      return () => {}
    },
    execute() {},
  }
  ipc.attach(page as unknown as Page, controller)

  async function invoke(frame: Frame, channel: string, request: unknown): Promise<unknown> {
    const handler = handlers.get(channel)
    if (!handler) throw new Error(`Nobody handles ${channel}`)
    // Copied on the way in and out, so that neither side can hold or change an object of the
    // other.
    return copy(await handler(frame, copy(request)))
  }

  return {
    ipc,
    owner,
    page,
    /** Puts a conversation into the running core, which tells of it. */
    addConversation(name: string): void {
      // The core is asked for at each call, because a switch of account replaces it.
      const state = messageStateOf(core())
      const conversation = { id: name, name, did: BOB, messages: [], unread: 0 }
      state.conversations = [...state.conversations, conversation]
      state.emit()
    },

    // The default is read at each call, so after a navigation it is the new document that asks.
    ask: (feature: Channel, request: unknown, frame = page.mainFrame) =>
      invoke(frame, requestChannel(feature), request),

    /** What a bridge script finds in the document that is there now. */
    host(): Host {
      // Taken once. After a navigation this host still asks as the old document and no longer
      // hears events, which go to the new frame.
      const frame = page.mainFrame
      return {
        invoke: (channel, request) => invoke(frame, channel, request),
        listen(channel, listener) {
          const hear = (to: Frame, event: unknown) => {
            if (to === frame) listener(event)
          }
          events.on(channel, hear)
          return () => void events.off(channel, hear)
        },
      }
    },
  }
}
