/** Messages from device to device: the handshake, the ratchet, and the envelope for many devices. */
export { type Bundle, openEnvelope, sealEnvelope } from './envelope.ts'
export {
  MAX_SKIP,
  type RatchetMessage,
  ratchetDecrypt,
  ratchetEncrypt,
} from './ratchet.ts'
export type { RatchetHeader } from './ratchet-keys.ts'
export {
  forgetMissing,
  initRatchet,
  isMissing,
  type RatchetInit,
  type RatchetSession,
  roomOfMissing,
} from './ratchet-session.ts'
export { type InitMessage, x3dhInitiate, x3dhRespond } from './x3dh.ts'
