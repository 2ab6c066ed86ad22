import type { PairOffer } from '@quorl/crypto-app-sdk'
import { utf8 } from '../../../lib/index.ts'

/** The account signs its data key for one offer, so that no other grant can carry it along. */
export const recoveryKeyBytes = (did: string, { sigD2 }: PairOffer, pdk: string): Uint8Array =>
  utf8(JSON.stringify(['quorl:pair-recovery:v1', did, sigD2, pdk]))
