import { bytesToHex } from './bytes.ts'
import { didKey } from './did.ts'

const addressTopic = (addressHex: string): string => `/im/1/0x${addressHex}/proto`

/** The inbox of an account, where all of its devices listen. */
export const publishTopic = (peerDid: string): string => addressTopic(didKey(peerDid))
export const subscribeTopic = publishTopic

/** Takes the 32 bytes of the group's address. */
export const groupTopic = (address: Uint8Array): string => addressTopic(bytesToHex(address))
