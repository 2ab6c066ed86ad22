import { bytesToHex } from './bytes.ts'
import { didHex } from './did.ts'

/** The content topics of the network: where whom a message is for can be heard. */

export const topicAddr = (did: string): string => `0x${didHex(did).toLowerCase()}`

const addressTopic = (address: string): string => `/im/1/${address}/proto`

/** The inbox of an account, where all of its devices listen. */
export const publishTopic = (peerDid: string): string => addressTopic(topicAddr(peerDid))
export const subscribeTopic = publishTopic

/** Takes the 32 bytes of the group's address. */
export const groupTopic = (address: Uint8Array): string => addressTopic(`0x${bytesToHex(address)}`)

/** Where a new device and the one that vouches for it meet. */
export const pairTopic = (channelId: string): string => `/kestro/pair/${channelId}`
