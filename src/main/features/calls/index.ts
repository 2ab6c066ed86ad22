/** Calls in a conversation. */
export { callBody } from './call-body.ts'
