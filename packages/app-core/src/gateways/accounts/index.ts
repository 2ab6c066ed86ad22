/** What the store keeps of an account: its devices with their keys, its backup. */
export { type AccountGateway, createAccountGateway } from './account-gateway.ts'
export type { BackupBlobs, BackupGating } from './backups.ts'
export type { DeviceMeta } from './device-roster.ts'
export {
  loginBytes,
  publishBytes,
  replaceOpkBytes,
  replenishOpkBytes,
  revokeDeviceBytes,
  rotateSpkBytes,
} from './signed-bytes.ts'
