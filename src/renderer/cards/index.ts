/** Messages that bring a person, a group or a page. */
export { CONTACT_MESSAGE, cardsPart, INVITE_MESSAGE, LINKED_TEXT } from './cards.ts'
