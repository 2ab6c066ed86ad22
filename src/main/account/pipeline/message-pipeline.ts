import { type AppCore, messageStateOf } from '@quorl/app-core/api'
import { createPrivacyPreferences } from '@quorl/app-core/domains/identity/settings'
import { createRelayRuntime } from '@quorl/app-core/domains/message/chat/runtime'
import { createPrivacyGateway } from '@quorl/app-core/gateways'
import type { WakuTransport } from '@quorl/platform-desktop/waku'
import type { ConversationData, SystemEvents } from '../data/index.ts'
import type { LoginServices } from '../devices/index.ts'
import { createChatActions } from './chat-actions.ts'
import { bindCommands } from './commands.ts'
import { createAccountContacts } from './contacts.ts'
import { createEngineStorage } from './engine-storage.ts'
import { createHostPorts } from './host-ports.ts'
import { createPipelineLifecycle } from './pipeline-lifecycle.ts'
import { createTextMessages, type Senders } from './text-messages.ts'
import { createAccountTransferWork } from './transfer-work.ts'
import { createTransfers } from './transfers.ts'

export interface MessagePipelineOptions {
  readonly core: AppCore
  readonly data: ConversationData
  readonly services: LoginServices
  readonly transport: WakuTransport
  readonly systemLifecycle: SystemEvents
  readonly firstScreen?: Promise<void>
}

export type MessagePipeline = ReturnType<typeof createMessagePipeline>

/** Puts an account's messages onto its core: they begin to pass when the core starts. */
export function createMessagePipeline(options: MessagePipelineOptions) {
  const { core, data, services, transport, systemLifecycle } = options
  const { store, swarm } = services.services
  const { engine } = services
  const state = messageStateOf(core)
  const work = createAccountTransferWork()
  const contacts = createAccountContacts(data, store)
  const privacy = createPrivacyPreferences(createPrivacyGateway(store))
  const senders: Senders = { text: null, read: null, edit: null, reaction: null }

  const texts = createTextMessages(state, data, {
    senders,
    work,
    contacts,
    privacy,
    noteReceiptState: engine.noteReceiptState,
    isForeground: () => core.appState() === 'active',
    maySendReadReceipts: (): boolean => lifecycle.isSteady(),
    pullPeerNow: (peerDid): Promise<void> => runtime.pullPeerNow(peerDid),
    revokeIdentity: async () => {},
    fetchLinkPreview: async () => null,
  })
  const storage = createEngineStorage(data.database, store.serverTimeNow)
  const runtime = createRelayRuntime(
    engine,
    createHostPorts({ core, data, services, storage, contacts, texts, work, senders }),
  )
  const lifecycle = createPipelineLifecycle({
    core,
    data,
    swarm,
    transport,
    systemLifecycle,
    firstScreen: options.firstScreen,
    contacts,
    privacy,
    texts,
    work,
    runtime,
  })

  data.installActions(createChatActions(core, senders, texts, runtime, state.serverTimeNow))
  data.installTransfers(createTransfers({ state, data, texts, work, lifecycle }))
  bindCommands(state, { storage: data.messages, texts, lifecycle, runtime })

  return {
    async close(): Promise<void> {
      await lifecycle.stop()
      await engine.close()
    },
  }
}
