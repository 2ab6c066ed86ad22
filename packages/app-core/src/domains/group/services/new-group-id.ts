import { bytesToHex } from '../../../lib/index.ts'

export const MEMBER_CAP = 500

/** For a group of either kind. */
export const newGroupId = (): string => bytesToHex(crypto.getRandomValues(new Uint8Array(16)))
