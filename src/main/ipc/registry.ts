import { CHANNELS, type Channel, eventChannel, requestChannel } from '../../bridge/index.ts'
import type { Frame, Ipc, Page } from '../../shell/index.ts'
import { type BridgeServerPorts, createBridgeServer } from './bridge-server.ts'
import { failure } from './failures.ts'
import type { WindowServer } from './ports.ts'
import type { WindowController } from './window-controller.ts'
import { createWindowServer } from './window-server.ts'

export type WindowServers = Partial<Readonly<Record<Channel, WindowServer>>>

/** Opens one window's way to what a feature offers. */
export type WindowFeature = (window: DesktopWindow) => WindowServers

export interface DesktopIpcPorts extends BridgeServerPorts {
  /** The page that may ask, exactly. */
  readonly entryUrl: string
  /** A channel that none of them serves is unavailable. */
  readonly features: readonly WindowFeature[]
  /** The page has no clients for these, so that nobody answers there. */
  readonly absent?: readonly Channel[]
}

export interface DesktopWindow {
  readonly id: number
  readonly controller: WindowController
  /** Tells the page of itself, as long as the window shows it. */
  post(channel: Channel, event: unknown): void
}

interface AttachedWindow {
  readonly servers: WindowServers
  detach(): void
}

/**
 * The one place where the page's requests come in. They are taken from the program's own page in an
 * attached window, from its main frame, and from nobody else.
 */
export function installDesktopIpc(ipc: Ipc, ports: DesktopIpcPorts) {
  const { entryUrl, features, absent = [] } = ports
  const windows = new Map<number, AttachedWindow>()
  const disposals: (void | Promise<void>)[] = []
  const application = createBridgeServer(ports)

  /** Nothing for a caller that is not to be trusted, or no longer. */
  function windowOf(frame: Frame): AttachedWindow | undefined {
    const { page } = frame
    const isTrusted =
      !page.destroyed && !frame.gone && frame === page.mainFrame && frame.url === entryUrl
    return isTrusted ? windows.get(page.id) : undefined
  }

  const postTo = (frame: Frame, channel: Channel) => (event: unknown) => {
    if (windowOf(frame)) ipc.post(frame, eventChannel(channel), event)
  }

  ipc.handle(requestChannel('application'), (frame, raw) => {
    if (windowOf(frame)) return application.handle(frame.page.id, raw, postTo(frame, 'application'))
    const code = 'ERR_IPC_CALLER'
    console.warn('[desktop-ipc] rejected_sender', { code, windowId: frame.page.id })
    return { ok: false, id: '', error: { code, message: code } }
  })

  for (const channel of CHANNELS) {
    if (channel === 'application' || absent.includes(channel)) continue
    ipc.handle(requestChannel(channel), (frame, raw) => {
      const window = windowOf(frame)
      if (!window) return failure('ERR_IPC_CALLER')
      const server = window.servers[channel]
      if (!server) return failure('ERR_CAPABILITY_UNAVAILABLE')
      return server.handle(raw, postTo(frame, channel), () => windowOf(frame) !== undefined)
    })
  }

  return {
    /** Lets the window's page ask from now on, until its contents are destroyed. */
    attach(page: Page, controller: WindowController): void {
      if (windows.has(page.id)) return
      const window: DesktopWindow = {
        id: page.id,
        controller,
        post(channel, event) {
          if (page.mainFrame) postTo(page.mainFrame, channel)(event)
        },
      }
      const servers: WindowServers = Object.assign(
        { window: createWindowServer(page.id, controller) },
        ...features.map((open) => open(window)),
      )

      function clear(): void {
        for (const server of Object.values(servers)) server.reset()
        application.drop(page.id)
      }

      function detach(): void {
        windows.delete(page.id)
        page.off('navigated', clear).off('gone', clear).off('destroyed', detach)
        clear()
        disposals.push(...Object.values(servers).map((server) => server.dispose()))
      }

      windows.set(page.id, { servers, detach })
      page.on('navigated', clear).on('gone', clear).on('destroyed', detach)
    },

    /** Settles once the servers of all windows that are gone have let go of their work. */
    async drainAccounts(): Promise<void> {
      await Promise.allSettled(disposals)
    },

    dispose(): void {
      for (const channel of CHANNELS) ipc.remove(requestChannel(channel))
      for (const { detach } of [...windows.values()]) detach()
      application.dispose()
    },
  }
}
