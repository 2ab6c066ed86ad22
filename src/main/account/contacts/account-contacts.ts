import { createContactService, createContactsStore } from '@quorl/app-core/domains/conversation'
import { createPrivacyPreferences } from '@quorl/app-core/domains/identity/settings'
import { createBlockGateway, createPrivacyGateway } from '@quorl/app-core/gateways'
import { createContactDao } from '@quorl/persistence/dao'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { AccountPart, PartPorts } from '../pipeline/index.ts'
import { createAdmission } from './admission.ts'

const unavailable = async (): Promise<never> => {
  throw new DesktopSessionError('ERR_CAPABILITY_UNAVAILABLE')
}

export type AccountContacts = ReturnType<typeof createAccountContacts>

/** The first part of every account: the others ask it whom to trust. */
export function createAccountContacts({ data, services }: Pick<PartPorts, 'data' | 'services'>) {
  const { store } = services.services
  const { database } = data
  const { serverTimeNow } = store
  const privacy = createPrivacyPreferences(createPrivacyGateway(store))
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

  return {
    ...createAdmission({ data, contacts, privacy }),
    contacts,
    privacy,
    timeline: { contacts, privacy },
    engine: {
      contactDids: () =>
        contacts
          .getContacts()
          .filter(({ state }) => state !== 'blocked')
          .map(({ did }) => did),
      async refreshBlocksFromStore(did: string) {
        await contacts.refreshBlocksFromStore(did)
      },
      setBlockChangedNotifier: service.setBlockChangedNotifier,
      setContactsChangedNotifier: service.setContactsChangedNotifier,
    },
  } satisfies AccountPart & Record<string, unknown>
}
