/** The app core as tests run it: on a disk that is held in memory, and a network of this machine. */
export {
  dropDevices,
  expectStoreAgrees,
  listedDevices,
  listedSigners,
  revokeAccount,
} from '../../packages/app-core/src/domains/identity/device/testing/listed-devices.ts'
export { type Installation, install } from './installation.ts'
export { immortal, type Life, mortal } from './life.ts'
export { overhear } from './secrets.ts'
export { createDisk, type Disk, storageOn } from './storage.ts'
