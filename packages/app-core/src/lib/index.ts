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
export { b64ToBytes, bytesToB64, bytesToHex, concat, hexToBytes, utf8 } from './bytes.ts'
export { AppCoreError, type ErrorCode, hasCode } from './errors.ts'
export { asList, asNumber, asRecord, asText, type JsonRecord, parseJson } from './json.ts'
export { createSerialQueue, type SerialQueue } from './serial-queue.ts'
export type { ConfigPort, ServicesConfig } from './services.ts'
export { singleFlight } from './single-flight.ts'
