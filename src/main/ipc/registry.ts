import type { AppCore } from '@quorl/app-core/api'
import {
  type ConversationsClient,
  eventChannel,
  FEATURES,
  type Feature,
  requestChannel,
} from '../../bridge/index.ts'
import type { Frame, Ipc, Page } from '../../shell/index.ts'
import type { DesktopOwner } from '../owner/index.ts'
import type { SelfCheck } from '../self-check/index.ts'
import { createBridgeServer } from './bridge-server.ts'
import { failure } from './failures.ts'
import {
  createExternalLoginServer,
  createPairLoginServer,
  type ExternalLoginFlow,
  type PairLogin,
} from './logins.ts'
import type { WindowServer } from './ports.ts'
import { createConversationsServer, createWindowServer } from './subjects.ts'
import type { WindowController } from './window-controller.ts'

export type WindowServers = Partial<Readonly<Record<Feature, WindowServer>>>

export interface DesktopIpcPorts {
  /** The page that may ask, exactly. */
  readonly entryUrl: string
  readonly owner: DesktopOwner<AppCore>
  readonly selfCheck?: SelfCheck
  readonly pairLogin?: PairLogin
  readonly externalLogin?: ExternalLoginFlow
  readonly conversations?: ConversationsClient
  /** Whether this device was removed from its account and the page has still to confirm it. */
  removalPending(): boolean
  /** A window's way to the saved accounts. */
  openAccounts?(window: DesktopWindow): WindowServer
  /** What else a window can ask for. A feature without a server is unavailable to it. */
  openServers(window: DesktopWindow): WindowServers
}

export interface DesktopWindow {
  readonly id: number
  readonly controller: WindowController
  /** Tells the page of itself, as long as the window shows it. */
  post(feature: Feature, event: unknown): void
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
  const { entryUrl, pairLogin, externalLogin, conversations, openAccounts, openServers } = ports
  const windows = new Map<number, AttachedWindow>()
  const disposals: (void | Promise<void>)[] = []
  const application = createBridgeServer({
    ...ports,
    hasPairLogin: pairLogin !== undefined,
    channels: externalLogin?.channels,
  })

  /** Nothing for a caller that is not to be trusted, or no longer. */
  function windowOf(frame: Frame): AttachedWindow | undefined {
    const { page } = frame
    const isTrusted =
      !page.destroyed && !frame.gone && frame === page.mainFrame && frame.url === entryUrl
    return isTrusted ? windows.get(page.id) : undefined
  }

  function postTo(frame: Frame, feature: Feature) {
    const channel = eventChannel(feature)
    return (event: unknown) => {
      if (windowOf(frame)) ipc.post(frame, channel, event)
    }
  }

  ipc.handle(requestChannel('application'), (frame, raw) => {
    if (windowOf(frame)) return application.handle(frame.page.id, raw, postTo(frame, 'application'))
    const code = 'ERR_IPC_CALLER'
    console.warn('[desktop-ipc] rejected_sender', { code, windowId: frame.page.id })
    return { ok: false, id: '', error: { code, message: code } }
  })

  // The page knows nothing of a way to sign in that the program lacks, so nobody answers for it.
  const lacks = (feature: Feature) =>
    (feature === 'external-login' && !externalLogin) || (feature === 'accounts' && !openAccounts)

  for (const feature of FEATURES) {
    if (feature === 'application' || lacks(feature)) continue
    ipc.handle(requestChannel(feature), (frame, raw) => {
      const window = windowOf(frame)
      if (!window) return failure('ERR_IPC_CALLER')
      const server = window.servers[feature]
      if (!server) return failure('ERR_CAPABILITY_UNAVAILABLE')
      return server.handle(raw, postTo(frame, feature), () => windowOf(frame) !== undefined)
    })
  }

  return {
    /** Lets the window's page ask from now on, until its contents are destroyed. */
    attach(page: Page, controller: WindowController): void {
      if (windows.has(page.id)) return
      const window: DesktopWindow = {
        id: page.id,
        controller,
        post(feature, event) {
          if (page.mainFrame) postTo(page.mainFrame, feature)(event)
        },
      }
      const servers: WindowServers = {
        window: createWindowServer(page.id, controller),
        'pair-login': createPairLoginServer(ports),
        conversations: createConversationsServer(conversations),
        ...(externalLogin && {
          'external-login': createExternalLoginServer(externalLogin, ports, (change) =>
            window.post('external-login', change),
          ),
        }),
        ...(openAccounts && { accounts: openAccounts(window) }),
        ...openServers(window),
      }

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
    async drain(): Promise<void> {
      await Promise.allSettled(disposals)
    },

    dispose(): void {
      for (const feature of FEATURES) ipc.remove(requestChannel(feature))
      for (const { detach } of [...windows.values()]) detach()
      application.dispose()
    },
  }
}
