/** The program's clients of the outside services. */
export {
  type AccountGateway,
  type BackupBlobs,
  type BackupGating,
  createAccountGateway,
  type DeviceMeta,
  loginBytes,
  publishBytes,
  replaceOpkBytes,
  replenishOpkBytes,
  revokeDeviceBytes,
  rotateSpkBytes,
} from './accounts/index.ts'
export { type BlockEntry, type BlockGateway, createBlockGateway } from './blocks.ts'
export { createServerClock, isClockRejection, type ServerClock } from './clock.ts'
export {
  type ConvPref,
  type ConvPrefGateway,
  type ConvPrefPage,
  createConvPrefGateway,
} from './conversation-prefs.ts'
export {
  createGroupGateway,
  createPrivacyGroupGateway,
  type GroupAboutUpdate,
  type GroupGateway,
  type GroupMember,
  type GroupRecord,
  type GroupRole,
  type GroupType,
  type InviteExpiryState,
  type InviteTokenStatus,
  type JoinApplication,
  type MemberStatus,
  type MembershipOp,
  type MyGroupRef,
  type MyPrivacyGroupRef,
  type NewGroup,
  type NewPrivacyGroup,
  type PrivacyGroupGateway,
  type PrivacyGroupRecord,
  type PrivacyInviteToken,
  type PrivacyRosterMember,
  privacyCanon,
} from './groups/index.ts'
export { type JsonClient, ServiceError } from './http/index.ts'
export { createMediaGateway, mediaKey } from './media.ts'
export {
  createMessageGateway,
  encodeCursor,
  type MessageGateway,
  type PulledMessage,
  type PullIndex,
  type PullReply,
  UNKNOWN_MSG_TYPE,
} from './messages.ts'
export {
  createNameGateway,
  type NameCard,
  type NameGateway,
  type NameOutcome,
  type NamePorts,
} from './names.ts'
export { createPrekeyGateway, deviceCertOf, type PrekeyGateway } from './prekeys.ts'
export {
  BATCH_PRESENCE_LIMIT,
  BatchPresenceUnavailable,
  type CoarseSeen,
  createPresenceGateway,
  type PresenceGateway,
  type PresenceView,
} from './presence.ts'
export {
  createPrivacyGateway,
  DEFAULT_PRIVACY_PREFS,
  type PrivacyGateway,
  type PrivacyPrefs,
  type PrivacyScope,
} from './privacy.ts'
export {
  BATCH_PROFILE_LIMIT,
  BatchProfileUnavailable,
  createProfileGateway,
  type ProfileGateway,
  type StoreProfile,
} from './profiles.ts'
export {
  createPushGateway,
  type PushBinding,
  type PushGateway,
  type PushKey,
  type PushToken,
} from './push.ts'
export { createRelationGateway, type RelationEdge, type RelationGateway } from './relations.ts'
export {
  classifyLightPushFailure,
  createRelayDiscovery,
  createRelaySelection,
  isPermanentLightPushFailure,
  type RelayRecord,
  verifyRelayRecord,
} from './relays/index.ts'
export { type SwarmLookup, withRouteSelfHeal } from './routing/index.ts'
export { createServiceClient, type ServiceClient, type ServicePorts } from './service-client.ts'
export { type AppSettingsRecord, createSettingsGateway, type SettingsGateway } from './settings.ts'
export { did16, proof, type SigningSession, type StorePorts, sign, u64BE } from './store/index.ts'
export { createStrangerGateway, type StrangerGateway, type StrangerPorts } from './strangers.ts'
export {
  createThresholdClient,
  createThresholdDiscovery,
  type OidcGate,
  type ThresholdClient,
  type ThresholdNode,
  type WalletGate,
  type WalletSigner,
} from './threshold/index.ts'
