/** What every part of the core needs, and nobody hands it. */
export {
  type ActiveCorePorts,
  activate,
  coreConfig,
  coreLog,
  coreTranslate,
  deactivate,
  type LogPort,
  type TraceFields,
} from './active-core.ts'
export { groupAddr, sessionAddr } from './addresses.ts'
export { BUILT_IN_SERVICES } from './built-in-services.ts'
export { b64ToBytes, bytesToB64, bytesToHex, concat, hexToBytes, utf8 } from './bytes.ts'
export { canonicalDid, didHex, isValidDid, normalizeDid, shortDid } from './did.ts'
export { AppCoreError, type ErrorCode, hasCode } from './errors.ts'
export {
  type HlcValue,
  hlcCompare,
  hlcEncode10,
  hlcReceive,
  hlcSendLocal,
} from './hlc.ts'
export { asList, asNumber, asRecord, asText, type JsonRecord, parseJson } from './json.ts'
export {
  cmpMessage,
  insertSorted,
  LOCAL_DEV,
  type MessageOrder,
} from './message-order.ts'
export { createSerialQueue, type SerialQueue } from './serial-queue.ts'
export type { ConfigPort, ServicesConfig } from './services.ts'
export { singleFlight } from './single-flight.ts'
export { isWalletId, type WalletId } from './wallets.ts'
