import { randomUUID } from 'node:crypto'
import { prepareZkMaterial } from '@quorl/app-core/domains/identity/device'
import {
  createPairEndorsement,
  createPairSessionManager,
  type PairChannelMessage,
} from '@quorl/app-core/domains/identity/pair'
import type { RecoveredSession } from '@quorl/app-core/domains/identity/recovery'
import { bytesToHex } from '@quorl/app-core/lib'
import { createWallet, type PhoneAccount, type ServiceNetwork } from '@quorl/dev-network'
import type { RecoveringProgram } from './recovery.ts'

export interface Protection {
  readonly password: string
  readonly hint?: string
}

/** Somebody who knows how they signed in, and perhaps a password. */
export interface Person {
  readonly account: PhoneAccount
  restore(desk: RecoveringProgram, password?: string): Promise<RecoveredSession>
  /** Scans another program's code with this one, which has the account. */
  endorse(desk: RecoveringProgram, qr: string, password?: string): Promise<PairChannelMessage>
}

export type Newcomer = (net: ServiceNetwork, protection?: Protection) => Person

const endorsementOf = ({ recovery, remarkKey, wallet }: RecoveringProgram) =>
  createPairEndorsement({ ...recovery, ...remarkKey, ...wallet })

function scan(qr: string) {
  const offer = createPairSessionManager(() => '').parseAndVerifyOffer(qr, Date.now())
  if (!offer) throw new Error('no code of this program')
  return offer
}

const customer =
  (kind: 'google' | 'apple', iss: string, aud: string, deskAud = aud): Newcomer =>
  (net, protection) => {
    const sub = randomUUID()
    const account = net.phone.createAccount({ sub, iss, aud }, protection)
    const logIn = () => {
      const material = prepareZkMaterial()
      const token = net.phone.idToken({ sub, iss, aud: deskAud }, material.nonce)
      return [material, token, kind, iss] as const
    }
    return {
      account,
      restore: ({ recovery }, password) => recovery.recoverOidcSession(...logIn(), password),
      endorse: (desk, qr, password) =>
        endorsementOf(desk).endorseDeviceOidc(...logIn(), account.did, scan(qr), password),
    }
  }

/** With the first line of each text that the wallet has signed. */
export function walletOwner(
  net: ServiceNetwork,
  protection?: Protection,
): Person & { readonly signed: readonly string[] } {
  const wallet = createWallet()
  const account = net.phone.createAccount({ address: wallet.address }, protection)
  const signed: string[] = []
  const login = (password?: string) => ({
    address: `0x${bytesToHex(wallet.address)}`,
    password,
    async web3SignChallenge(challenge: Uint8Array) {
      signed.push(new TextDecoder().decode(challenge).split('\n')[0])
      return wallet.sign(challenge)
    },
  })
  return {
    signed,
    account,
    restore: ({ recovery }, password) => recovery.recoverWalletSession(login(password)),
    endorse: (desk, qr, password) =>
      endorsementOf(desk).endorseDeviceWallet(login(password), account.did, scan(qr), {
        creationChain: 'BSC',
      }),
  }
}

export const googleUser = customer('google', 'https://accounts.google.com', 'desk')

/** Apple names the login of its web page differently from that of a phone. */
export const appleUser = customer(
  'apple',
  'https://appleid.apple.com',
  'com.tarnholm.kestro',
  'com.tarnholm.kestro.services',
)
