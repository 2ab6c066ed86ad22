/** How people present themselves who are no contacts, or not yet. */
export { createPeerProfiles, type PeerProfiles, type PeerProfilesPorts } from './peer-profiles.ts'
