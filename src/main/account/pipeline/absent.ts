import { isMediaPayload } from '@quorl/app-core/domains/message'
import { DEFAULT_PRIVACY_PREFS } from '@quorl/app-core/gateways'
import { AppCoreError } from '@quorl/app-core/lib'
import type { AccountPart } from './part.ts'

const nothing = () => {}
const done = async () => {}
const none = () => null

/** What holds where no part knows better. Without contacts, nobody's messages are taken. */
export const ABSENT = {
  engine: {
    contactDids: () => [],
    refreshBlocksFromStore: done,
    refreshAfterContactChange: done,
    confirmStranger: done,
    setBlockChangedNotifier: nothing,
    setContactsChangedNotifier: nothing,
    setRetryHandler: nothing,
    requestDeviceCheck: nothing,
  },
  timeline: {
    contacts: {
      isBlockListReadyForAccount: () => false,
      isBlocked: () => false,
      isContact: () => false,
    },
    privacy: {
      privacyPrefsLoadedFor: () => false,
      getPrivacyPrefsSnapshot: () => DEFAULT_PRIVACY_PREFS,
    },
    allMyGroups: () => [],
    groupRules: {
      requireSend() {
        throw new AppCoreError('ERR_FORBIDDEN', 'the program has no groups')
      },
      signPub: () => undefined,
    },
    groupSender: none,
    groupReadSender: none,
    privacyReadSender: none,
    sendExistingMedia: () => false,
    discardMediaSources: nothing,
    stopConversationFileSends: nothing,
    fetchLinkPreview: async () => null,
    revokeIdentity: done,
    media: {
      isMediaPayload,
      message: () => undefined,
      persistSequence: done,
      applySequence: nothing,
      inFlight: () => false,
      stopAll: nothing,
    },
  },
} satisfies AccountPart

/** What all parts answer. Of two answers to one question, one would silently count for nothing. */
export function joined<Answers extends object>(
  answers: readonly (Partial<Answers> | undefined)[],
): Partial<Answers> {
  const names = answers.flatMap((answer) => Object.keys(answer ?? {}))
  const twice = names.find((name, at) => names.indexOf(name) !== at)
  if (twice) throw new AppCoreError('ERR_CORE_PORT_TWICE', `two parts answer ${twice}`)
  return Object.assign({}, ...answers)
}
