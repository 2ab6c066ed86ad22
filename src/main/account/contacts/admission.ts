import type { ContactsStore } from '@quorl/app-core/domains/conversation'
import type { PrivacyPreferences } from '@quorl/app-core/domains/identity/settings'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { ConversationData } from '../data/index.ts'

export interface AdmissionPorts {
  readonly data: Pick<ConversationData, 'accountDid' | 'noteNetStep'>
  readonly contacts: Pick<
    ContactsStore,
    'clearContactsInMemory' | 'contactsLoadedFor' | 'loadContactsForDid' | 'waitForFreshBlocks'
  >
  readonly privacy: Pick<PrivacyPreferences, 'hydratePrivacyPrefs' | 'privacyPrefsLoadedFor'>
}

/** Lets the account's messages wait until it is known whose it takes. */
export function createAdmission({ data, contacts, privacy }: AdmissionPorts) {
  const { accountDid, noteNetStep } = data

  return {
    async load(): Promise<void> {
      noteNetStep('blocks', 'pending')
      const isLoaded = contacts.contactsLoadedFor(accountDid)
      await Promise.all([
        isLoaded || contacts.loadContactsForDid(accountDid),
        privacy.hydratePrivacyPrefs(accountDid),
      ])
      if (privacy.privacyPrefsLoadedFor(accountDid)) return
      noteNetStep('blocks', 'fail')
      throw new DesktopSessionError('ERR_MESSAGE_PRIVACY_NOT_READY')
    },

    admit: () => contacts.waitForFreshBlocks(accountDid, () => noteNetStep('blocks', 'ok')),

    close: contacts.clearContactsInMemory,
  }
}
