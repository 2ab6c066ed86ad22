/** Calls in a conversation. */
export { CALL_MESSAGE } from './call-message.ts'
