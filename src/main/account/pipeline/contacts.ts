import { createContactService, createContactsStore } from '@quorl/app-core/domains/conversation'
import { createBlockGateway, type StorePorts } from '@quorl/app-core/gateways'
import { createContactDao } from '@quorl/persistence/dao'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { ConversationData } from '../data/index.ts'

const unavailable = async (): Promise<never> => {
  throw new DesktopSessionError('ERR_CAPABILITY_UNAVAILABLE')
}

export type AccountContacts = ReturnType<typeof createAccountContacts>

/** Whom the account knows, and whose messages it refuses. */
export function createAccountContacts({ database }: ConversationData, store: StorePorts) {
  const { serverTimeNow } = store
  const service = createContactService(createBlockGateway(store))
  const rows = createContactDao({ dbWrite: database.dbWrite, serverTimeNow })
  const contacts = createContactsStore({
    repository: { ...database, ...rows },
    service: {
      ...service,
      fetchPeerCard: unavailable,
      fetchPeerCardsMany: unavailable,
      searchIdentity: unavailable,
      pushAddContact: unavailable,
      pushRemark: unavailable,
      pushDelete: unavailable,
    },
    serverTimeNow,
  })
  const { setBlockChangedNotifier, setContactsChangedNotifier } = service
  return { ...contacts, setBlockChangedNotifier, setContactsChangedNotifier }
}
