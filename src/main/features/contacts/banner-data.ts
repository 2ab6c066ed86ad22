/*
 * Decides for a conversation whether its peer is offered as a new contact, and under which name.
 * `open` waits for the local data and for the saved dismissal, after which `read` answers at once
 * from memory. The set of dismissed conversations belongs to the account's data, so views opened
 * from it share one answer.
 */
import { shortDid } from '@quorl/app-core/lib'
import type { StrangerBannerState } from '../../../bridge/contacts/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import { type ContactsAccount, isLocalRead } from './contacts-account.ts'
import { chatSource } from './person-source.ts'

export type StrangerBannerView = Awaited<
  ReturnType<ReturnType<typeof createContactBannerData>['open']>
>

/** In which chats of one account a stranger is offered as a contact. */
export function createContactBannerData(account: ContactsAccount) {
  const { data, directory } = account
  const { contacts } = directory
  /** The conversations where the user wants no such offer, as far as they have been opened. */
  const dismissed = new Set<string>()

  return {
    async open(conversationId: string) {
      await directory.localReady()
      const source = chatSource(account, { kind: 'conversation', conversationId })
      // The peer isn't needed yet. The call lets a conversation without a valid source fail before
      // anything else is read.
      source()
      if (await directory.isBannerDismissed(conversationId)) dismissed.add(conversationId)

      function read(): StrangerBannerState {
        const peer = source()
        // Until contacts and blocks are known, a contact could pass for a stranger, so nothing is
        // offered.
        if (!isLocalRead(account) || !directory.blockReady()) return { visible: false, name: '' }
        const record = contacts.getContact(peer)
        const username = (record?.username ?? data.display.peerCard(peer)?.username)?.trim()
        return {
          visible: !record && !dismissed.has(conversationId),
          name: username ? `@${username}` : shortDid(peer),
        }
      }

      return {
        read,

        subscribe(listener: () => void): () => void {
          const releases = [contacts.subscribe(listener), data.subscribe(listener)]
          return () => {
            for (const release of releases) release()
          }
        },

        /** For good. All windows hear of it. */
        async dismiss(): Promise<void> {
          const { visible } = read()
          // A second dismissal is quietly done. An offer that is hidden for another reason can't
          // be dismissed and gives `ERR_FORBIDDEN` below.
          if (dismissed.has(conversationId)) return
          if (!visible) throw new DesktopSessionError('ERR_FORBIDDEN')
          // Marked before the save, so that a `read` during it already hides the offer. A failed
          // save takes the mark back.
          dismissed.add(conversationId)
          try {
            await directory.dismissBanner(conversationId)
          } catch (error) {
            dismissed.delete(conversationId)
            throw error
          }
        },
      }
    },
  }
}
