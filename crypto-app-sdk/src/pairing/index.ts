/** How a device that holds the account lets a new one in. */
export { openPairGrant, type SealedPairGrant, sealPairGrant } from './channel.ts'
export { createPairOffer, PAIR_OFFER_VERSION, type PairOffer, verifyPairOffer } from './offer.ts'
export type { PairGrant } from './pair-grant.ts'
