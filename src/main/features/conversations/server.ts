/*
 * Puts the conversation service behind the windows' requests: they are parsed here, commands go to
 * its `perform`, and snapshots and subscriptions pass through `packConversations`.
 * `createConversationsFeature` makes one service, and each call of the function it returns puts a
 * new server around it, so all of them share its listeners and revision count.
 */
import type { AppCore } from '@quorl/app-core/api'
import {
  type ConversationsClient,
  packConversations,
  parseConversationsRequest,
} from '../../../bridge/conversations/index.ts'
import type { FindData } from '../../account/data/index.ts'
import type { DesktopOwner } from '../../account/owner/index.ts'
import { createSubscriptionServer, type WindowFeature } from '../../ipc/index.ts'
import { createConversations } from './conversations.ts'

/** The service answers as the page's client does, only that it works. */
export function createConversationsServer(service: ConversationsClient) {
  const { getSnapshot, subscribe } = packConversations(service)
  return createSubscriptionServer({
    parse: parseConversationsRequest,
    subject: {
      getSnapshot,
      subscribe,
      // A failed command comes back as an answer with its code already chosen, not as a throw.
      execute: ({ command }) => service.perform(command),
    },
    codes: [],
    otherCode: 'ERR_CONVERSATIONS_QUERY',
    report: (code) => console.warn('[desktop-conversations] request_failed', { code }),
  })
}

export function createConversationsFeature(ports: {
  readonly owner: DesktopOwner<AppCore>
  readonly findData: FindData
}): WindowFeature {
  const service = createConversations(ports.owner, ports.findData)
  return () => ({ conversations: createConversationsServer(service) })
}
