import { bytesToHex } from './bytes.ts'
import { didKey } from './did.ts'

const topicOf = (address: string): string => `/im/1/${address}/proto`

const topicAddr = (did: string): string => `0x${didKey(did)}`

/** The inbox of an account, where all of its devices listen. */
export const publishTopic = (peerDid: string): string => topicOf(topicAddr(peerDid))
export const subscribeTopic = publishTopic

/** Takes the 32 bytes of the group's address. */
export const groupTopic = (address: Uint8Array): string => topicOf(`0x${bytesToHex(address)}`)
