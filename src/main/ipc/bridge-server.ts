import type { AppCore } from '@quorl/app-core/api'
import type { Conversation } from '@quorl/app-core/domains/message'
import { hasCode, messageOf } from '@quorl/app-core/lib'
import { desktopIdentityCapabilities } from '@quorl/platform-desktop/login'
import {
  type ApplicationEvent,
  type ApplicationIdentity,
  type ApplicationReply,
  type ApplicationRequest,
  type ApplicationSnapshot,
  type ConversationSummary,
  type DesktopSession,
  type ErrorCode,
  parseRequest,
  sameSession,
} from '../../bridge/index.ts'
import type { DesktopOwner } from '../account/owner/index.ts'
import type { SelfCheck } from '../desktop/self-check/index.ts'
import { DesktopSessionError } from '../desktop/session-error.ts'
import { publicCode } from './failures.ts'

export interface BridgeServerPorts {
  readonly owner: DesktopOwner<AppCore>
  readonly selfCheck?: SelfCheck
  readonly hasPairLogin: boolean
  /** The ways to sign in besides the phone. */
  readonly channels?: Readonly<Record<'google' | 'apple' | 'wallet', { available: boolean }>>
  /** Whether this device was removed from its account and the page has still to confirm it. */
  removalPending(): boolean
}

type Send = (event: ApplicationEvent) => void
type Bound = Extract<ApplicationRequest, { session: DesktopSession }>

interface Connection {
  readonly windowId: number
  readonly token: string
  readonly send: Send
  session: DesktopSession
  release?(): void
}

const PUBLIC: readonly ErrorCode[] = [
  'ERR_IPC_ARGUMENT',
  'ERR_DESKTOP_STOPPED',
  'ERR_CONNECTION_CLOSED',
  'ERR_STALE_SESSION',
  'ERR_IDENTITY_MISMATCH',
  'ERR_CAPABILITY_UNAVAILABLE',
  'ERR_SELF_CHECK_BUSY',
  'ERR_SELF_CHECK_CLOSE',
]

const summary = ({ id, kind, name = '', did, unread, muted = false }: Conversation) =>
  ({
    id,
    ...(kind === 'group' || kind === 'privacy' ? { kind } : {}),
    name,
    did,
    unread,
    muted,
  }) satisfies ConversationSummary

/**
 * The page's first contact: who is signed in, and in which session everything else has to be asked
 * for. Each window has one connection, which ends with its session.
 */
export function createBridgeServer(ports: BridgeServerPorts) {
  const { owner, selfCheck, hasPairLogin, channels, removalPending } = ports
  const connections = new Map<number, Connection>()
  let revision = 0
  let isDisposed = false

  function read(core: AppCore, session: DesktopSession): ApplicationSnapshot {
    return {
      session,
      revision: ++revision,
      conversations: core.messages.snapshot().map(summary),
      loaded: core.messages.isLoaded(),
      syncing: core.messages.isSyncing(),
    }
  }

  function drop(windowId: number): void {
    connections.get(windowId)?.release?.()
    connections.delete(windowId)
  }

  const isOpen = (connection: Connection) => connections.get(connection.windowId) === connection

  function assertOpen(connection: Connection): void {
    if (!isOpen(connection)) throw new DesktopSessionError('ERR_CONNECTION_CLOSED')
  }

  async function connect(windowId: number, token: string, send: Send) {
    drop(windowId)
    const connection: Connection = { windowId, token, send, session: owner.session() }
    connections.set(windowId, connection)
    const snapshot = await owner.connect(connection.session.generation, (core, session) => {
      connection.session = session
      return read(core, session)
    })
    assertOpen(connection)
    return snapshot
  }

  function follow(connection: Connection, core: AppCore): void {
    const { windowId, token, send } = connection
    const emit = () => {
      const { session } = connection
      const isCurrent = owner.ready && session.generation === owner.session().generation
      if (!isOpen(connection) || !isCurrent) return
      try {
        send({ kind: 'snapshot', connection: token, snapshot: read(core, session) })
      } catch (error) {
        warn('delivery_failed', error)
        drop(windowId)
      }
    }
    const releases = [core.messages.subscribe(emit), core.messages.subscribeSync(emit)]
    connection.release = () => {
      for (const release of releases) release()
      connection.release = undefined
    }
  }

  function identify(core: AppCore, session: DesktopSession): ApplicationIdentity {
    const { account } = session
    if (core.currentDid() !== account) throw new DesktopSessionError('ERR_IDENTITY_MISMATCH')
    const isRemoved = account === null && removalPending()
    return {
      session,
      status: isRemoved ? 'device-removed' : account === null ? 'unauthenticated' : 'authenticated',
      capabilities: isRemoved
        ? desktopIdentityCapabilities()
        : desktopIdentityCapabilities(hasPairLogin, channels),
    }
  }

  function check(): SelfCheck {
    if (!selfCheck) throw new DesktopSessionError('ERR_CAPABILITY_UNAVAILABLE')
    return selfCheck
  }

  async function work(request: Bound, connection: Connection, core: AppCore) {
    switch (request.operation) {
      case 'getSnapshot':
        return read(core, connection.session)
      case 'getIdentity':
        return identify(core, connection.session)
      case 'getConversation': {
        const conversation = core.messages.getConversation(request.conversationId)
        return conversation ? summary(conversation) : null
      }
      case 'syncMessages':
        await core.messages.syncOffline()
        return undefined
      case 'subscribe':
        if (!connection.release) follow(connection, core)
        return read(core, connection.session)
      case 'unsubscribe':
        return connection.release?.()
      case 'getSelfCheck':
        return check().snapshot()
      case 'writeSelfCheck':
        return check().execute('write')
      case 'verifySelfCheck':
        return check().execute('verify')
      case 'clearSelfCheck':
        return check().execute('clear')
    }
  }

  async function serve(windowId: number, request: ApplicationRequest, send: Send) {
    const connection = connections.get(windowId)
    const isSame = connection?.token === request.connection
    if (request.operation === 'connect') return connect(windowId, request.connection, send)
    if (request.operation === 'disconnect') return isSame ? drop(windowId) : undefined
    if (!connection || !isSame) throw new DesktopSessionError('ERR_CONNECTION_CLOSED')
    owner.assertSession(request.session)
    if (!sameSession(request.session, connection.session)) {
      throw new DesktopSessionError('ERR_STALE_SESSION')
    }
    const value = await owner.use(request.session, async (core) => {
      assertOpen(connection)
      return work(request, connection, core)
    })
    assertOpen(connection)
    return value
  }

  const stopListening = owner.onChange(() => {
    const { generation } = owner.session()
    for (const { windowId, token, send, session } of [...connections.values()]) {
      if (session.generation === generation) continue
      drop(windowId)
      try {
        send({ kind: 'invalidated', connection: token })
      } catch (error) {
        warn('invalidation_failed', error)
      }
    }
  })

  return {
    async handle(windowId: number, raw: unknown, send: Send): Promise<ApplicationReply> {
      let request: ApplicationRequest | undefined
      try {
        if (isDisposed) throw new DesktopSessionError('ERR_DESKTOP_STOPPED')
        request = parseRequest(raw)
        return { ok: true, id: request.id, value: await serve(windowId, request, send) }
      } catch (error) {
        const code = hasCode(error, 'ERR_CORE_PORT_MISSING')
          ? 'ERR_CAPABILITY_UNAVAILABLE'
          : publicCode(error, (code) => PUBLIC.includes(code), 'ERR_APPLICATION_COMMAND')
        const { id = '', operation } = request ?? {}
        console.warn('[desktop-ipc] request_failed', { code, operation, requestId: id })
        return { ok: false, id, error: { code, message: code } }
      }
    },

    drop,

    dispose(): void {
      isDisposed = true
      stopListening()
      for (const windowId of [...connections.keys()]) drop(windowId)
    },
  }
}

const warn = (event: string, error: unknown) =>
  console.warn(`[desktop-ipc] ${event}`, { code: 'ERR_DELIVERY', message: messageOf(error) })
