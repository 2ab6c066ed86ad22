/*
 * Ties the bubbles for linked texts, contacts and invitations to their message kinds, and adds the
 * layer with a contact's details to the chat.
 */
import { type MessageBodyView, TEXT_MESSAGE } from '../chat/index.ts'
import type { CreateWorkspacePart } from '../workspace/index.ts'
import { ContactCardDetails } from './contact-card-details.tsx'
import { LinkedText } from './linked-text.tsx'
import { ContactCard, GroupInviteCard } from './message-identity-card.tsx'

/**
 * The three kinds share the menu of plain texts; the cast widens its type so that it fits each of
 * them.
 */
const Menu = TEXT_MESSAGE.Menu as MessageBodyView['Menu']

export const LINKED_TEXT: MessageBodyView<'text'> = { Bubble: LinkedText, Menu }
export const CONTACT_MESSAGE: MessageBodyView<'contact'> = { Bubble: ContactCard, Menu }
export const INVITE_MESSAGE: MessageBodyView<'group-invite'> = { Bubble: GroupInviteCard, Menu }

/**
 * The layer's key must be the one under which the details look up and clear the opened message.
 */
export const cardsPart: CreateWorkspacePart = () => ({
  chat: () => ({ layers: { 'contact-card': ContactCardDetails } }),
})
