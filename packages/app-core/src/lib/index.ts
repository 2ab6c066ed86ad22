/** What every part of the core needs, and nobody hands it. */
export {
  accountSeedOidc,
  accountSeedWallet,
  canonicalOidcAud,
  computeNonce,
  didFromAccountSeed,
  type OidcKind,
  thresholdIndexOidc,
} from './account-seed.ts'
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
export { base64UrlToString } from './base64url.ts'
export { isBehindFailure } from './behind-failure.ts'
export {
  APPLE_WEB_LOGIN,
  GOOGLE_CLIENT_ID,
  GOOGLE_REDIRECT_URI,
  REOWN_PROJECT_ID,
  WALLET_APP_METADATA,
} from './built-in-logins.ts'
export { BUILT_IN_SERVICES, DNS_RESOLVERS } from './built-in-services.ts'
export {
  b64ToBytes,
  b64ToHex,
  bytesToB64,
  bytesToHex,
  concat,
  hexToB64,
  hexToBytes,
  utf8,
} from './bytes.ts'
export { canonicalDid, didHex, didKey, isValidDid, normalizeDid, shortDid } from './did.ts'
export { AppCoreError, type ErrorCode, hasCode, messageOf } from './errors.ts'
export { fileSaveName } from './file-name.ts'
export { exceedsChatTextLimit, MAX_CHAT_TEXT_GRAPHEMES, splitGraphemes } from './graphemes.ts'
export { groupInviteQrValue } from './group-invite-qr.ts'
export {
  type HlcValue,
  hlcCompare,
  hlcEncode10,
  hlcReceive,
  hlcSendLocal,
  MAX_OFFSET_MS,
} from './hlc.ts'
export {
  identityFieldLength,
  limitIdentityField,
  limitIdentityFieldEdit,
} from './identity-field.ts'
export { joined, without } from './joined.ts'
export { asHex, asList, asNumber, asRecord, asText, type JsonRecord, parseJson } from './json.ts'
export { decodeJwtClaims, decodeJwtPayload, type JwtClaims } from './jwt.ts'
export { createKeyedQueue } from './keyed-queue.ts'
export { createLaterTries } from './later-tries.ts'
export { displayHost, firstUrl, type LinkSegment, linkifySegments } from './links.ts'
export { createListeners, type Listeners } from './listeners.ts'
export { anchorFromLocalId, type MessageAnchor } from './local-id.ts'
export { mapConcurrent } from './map-concurrent.ts'
export {
  describeFailure,
  type MediaTransferPerf,
  startMediaTransferPerf,
  type TransferTiming,
} from './media-transfer-perf.ts'
export {
  cmpMessage,
  insertSorted,
  LOCAL_SYSTEM_DEV,
  type MessageOrder,
  placeOf,
} from './message-order.ts'
export { personName } from './person-name.ts'
export { encodePrivacyInvite, type PrivacyInvite, parsePrivacyInvite } from './privacy-invite.ts'
export { createSerialQueue, type SerialQueue } from './serial-queue.ts'
export type { ConfigPort, ServicesConfig } from './services.ts'
export { singleFlight } from './single-flight.ts'
export { createSlots } from './slots.ts'
export { isStorageFullError } from './storage-full.ts'
export { groupTopic, publishTopic, subscribeTopic } from './topics.ts'
export { isStaleVersion } from './version-conflict.ts'
export { voiceExtFromMime } from './voice-ext.ts'
export { orAborted, settledWithin, sleep } from './waiting.ts'
export {
  isWalletCreationChain,
  isWalletId,
  type WalletCreationChain,
  type WalletId,
} from './wallets.ts'
