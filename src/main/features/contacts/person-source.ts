import { sessionIdOf } from '@quorl/app-core/domains/conversation'
import { type Conversation, rowOf } from '@quorl/app-core/domains/message'
import { canonicalDid, isValidDid } from '@quorl/app-core/lib'
import type { ContactProfileTarget } from '../../../bridge/contacts/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { ContactsAccount } from './contacts-account.ts'
import { desktopContactId } from './person.ts'

/** Answers who is meant, by the canonical DID, or throws where the account may not see them. */
export type ChatProfileSource = () => string

export type ChatTarget = Exclude<ContactProfileTarget, { kind: 'contact' | 'lookup-result' }>

/** What groups know of their members. */
export interface GroupPeople {
  /** Throws where the account is no member, and as long as nobody can tell. */
  requireGroup(groupId: string): void
  /** The DID of whom the window's open list of members names by this key. */
  resolveMember(conversationId: string, memberKey: string): string | undefined
}

function valid(did: string | undefined): string {
  if (did === undefined || !isValidDid(did)) throw new DesktopSessionError('ERR_CONTACT_NOT_FOUND')
  return canonicalDid(did.trim())
}

/** The other one of a one-to-one conversation. */
function resolveDirectContactPeer(conversation: Conversation | undefined): string {
  if (!conversation) throw new DesktopSessionError('ERR_CONTACT_NOT_FOUND')
  const { kind = 'direct', groupId, did } = conversation
  if (groupId || kind !== 'direct') throw new DesktopSessionError('ERR_FORBIDDEN')
  return valid(did)
}

/** Once found, they are known, whatever becomes of the record. */
export function contactSource(
  { owner, directory }: ContactsAccount,
  contactId: string,
): ChatProfileSource {
  let found: string | undefined
  return () => {
    if (contactId === desktopContactId(owner, owner)) {
      throw new DesktopSessionError('ERR_CONTACT_SELF')
    }
    found ??= directory.contacts
      .getContacts()
      .flatMap(({ did }) => (isValidDid(did) ? [canonicalDid(did.trim())] : []))
      .find((did) => desktopContactId(owner, did) === contactId)
    return valid(found)
  }
}

/** Whoever it was at first it stays: a profile never turns into somebody else's. */
export function chatSource(
  { owner, messages, data }: ContactsAccount,
  target: ChatTarget,
  groups?: GroupPeople,
): ChatProfileSource {
  const { conversationId } = target
  let bound: { readonly did: string; readonly groupId?: string } | undefined

  function memberOf(conversation: Conversation): string {
    const { kind, groupId } = conversation
    if (kind !== 'group' || !groupId) throw new DesktopSessionError('ERR_FORBIDDEN')
    if (!groups) throw new DesktopSessionError('ERR_CAPABILITY_UNAVAILABLE')
    groups.requireGroup(groupId)
    if (target.kind === 'group-member') {
      return valid(groups.resolveMember(conversationId, target.memberKey))
    }
    const message =
      target.kind === 'message-author' &&
      rowOf(conversation, data.messageNames.idOf(target.messageId))
    if (!message || message.system) throw new DesktopSessionError('ERR_CONTACT_NOT_FOUND')
    return message.fromMe ? owner : valid(message.senderDid)
  }

  return () => {
    const conversation = messages.getConversation(conversationId)
    if (!conversation) throw new DesktopSessionError('ERR_CONTACT_NOT_FOUND')
    const { groupId } = conversation
    const did =
      target.kind === 'conversation'
        ? resolveDirectContactPeer(conversation)
        : memberOf(conversation)
    if (did === owner) throw new DesktopSessionError('ERR_CONTACT_SELF')
    const sessionId = sessionIdOf(conversation, owner)
    const isOther = bound && (bound.did !== did || bound.groupId !== groupId)
    if (isOther || !sessionId || !data.prefs.isConvVisible(sessionId)) {
      throw new DesktopSessionError('ERR_FORBIDDEN')
    }
    bound = { did, groupId }
    return did
  }
}
