import { messageStateOf } from '@quorl/app-core/api'
import { createRelayRuntime } from '@quorl/app-core/domains/message/chat/runtime'
import { createAccountTransferWork } from '../attachments/index.ts'
import { createBegunChanges } from './begun-changes.ts'
import { createChatActions } from './chat-actions.ts'
import { bindCommands } from './commands.ts'
import { createEngineStorage } from './engine-storage.ts'
import { createHostPorts } from './host-ports.ts'
import type { AccountParts, AccountPorts, PartPorts } from './part.ts'
import { createPipelineLifecycle } from './pipeline-lifecycle.ts'
import { createTextMessages, type Senders } from './text-messages.ts'
import { createTransfers } from './transfers.ts'

export interface MessagePipelineOptions extends AccountPorts {
  readonly firstScreen?: Promise<void>
  createParts(ports: PartPorts): AccountParts
}

export type MessagePipeline = ReturnType<typeof createMessagePipeline>

/** Puts an account's messages onto its core: they begin to pass when the core starts. */
export function createMessagePipeline(options: MessagePipelineOptions) {
  const { core, data, services, transport, systemLifecycle } = options
  const { store, swarm } = services.services
  const { engine } = services
  const state = messageStateOf(core)
  const work = createAccountTransferWork()
  const senders: Senders = { text: null, read: null, edit: null, reaction: null }

  const { parts, timeline, commands, ...given } = options.createParts({
    ...options,
    work,
    texts: () => texts,
    runtime: () => runtime,
    lifecycle: () => lifecycle,
  })
  const { groups, calls, ...answers } = given.engine

  const texts = createTextMessages(state, data, {
    ...timeline,
    senders,
    work,
    noteReceiptState: engine.noteReceiptState,
    isForeground: () => core.appState() === 'active',
    isConnected: () => transport.state === 'connected',
    maySendReadReceipts: (): boolean => lifecycle.maySendReadReceipts(),
    pullConversation: ({ did, groupId }): void =>
      void (groupId ? runtime.pullGroupNow(groupId) : runtime.pullPeerNow(did)),
  })
  const storage = createEngineStorage(data.database, store.serverTimeNow)
  const host = createHostPorts({ core, data, services, storage, texts, work, senders, answers })
  const runtime = createRelayRuntime(engine, host, { groups, calls })
  const { findStoredRows } = data.messages
  const timelineActions = { ...texts, findStoredRows }
  const actions = createChatActions(core, senders, timelineActions, runtime, state.serverTimeNow)
  const { edit, react, ...changes } = createBegunChanges(actions, {
    core,
    data,
    syncOffline: () => runtime.syncOffline({ afterCurrent: true }),
  })
  const lifecycle = createPipelineLifecycle({
    core,
    data,
    swarm,
    transport,
    systemLifecycle,
    firstScreen: options.firstScreen,
    parts: [...parts, changes],
    texts,
    work,
    runtime,
  })

  data.install({
    actions: { ...actions, edit, react },
    transfers: createTransfers({ state, data, texts, work, lifecycle }),
  })
  bindCommands(state, { storage: data.messages, texts, lifecycle, runtime, added: commands })

  return {
    /** The engine keeps its clocks even if something else fails to end. */
    close: (): Promise<void> => lifecycle.stop().finally(engine.close),
  }
}
