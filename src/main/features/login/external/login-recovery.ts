/*
 * Turns what a provider or a wallet has given into credentials that can recover an account. For a
 * browser login, key material and nonce are made first and bound to the token when it returns; a
 * wallet signs at once, and its proof is kept for a single question. Both kinds run the same
 * restore, refuse to start once they are no longer usable, and overwrite their key on disposal.
 */
import { prepareZkMaterial } from '@quorl/app-core/domains/identity/device'
import { createThresholdClient } from '@quorl/app-core/gateways'
import {
  asRecord,
  decodeJwtClaims,
  decodeJwtPayload,
  hasCode,
  hexToBytes,
} from '@quorl/app-core/lib'
import type { WalletSession } from '@quorl/platform-desktop/login'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import {
  createRestoring,
  type RecoveryResult,
  type RecoveryRun,
  type RestoringPorts,
} from './restoring.ts'
import { signWithWallet, walletIdFromName } from './wallet-signature.ts'

/** What the user has brought back from a provider or a wallet. */
export interface RecoveryCredential {
  /**
   * May turn false between two reads. A recovery started after that throws
   * ERR_AUTHORIZATION_EXPIRED.
   */
  readonly usable: boolean
  /** By the services' clock. */
  readonly expiresAt?: number
  recover(run: RecoveryRun): Promise<RecoveryResult>
  /** Overwrites its key, which no recovery may be using any more. */
  dispose(): void
}

/**
 * Its dispose and that of a credential made from it overwrite the same key, so neither may be
 * called while the other is still needed.
 */
export interface BrowserPreparation {
  readonly nonce: string
  credential(idToken: string): RecoveryCredential
  dispose(): void
}

export type DesktopLoginRecovery = ReturnType<typeof createDesktopLoginRecovery>

/** A proof that the services have refused is of no use again. */
async function heedRefusal<T>(work: Promise<T>, drop: () => void): Promise<T> {
  try {
    return await work
  } catch (error) {
    // Other errors, such as a lost connection, leave the proof usable for another try.
    if (hasCode(error, 'ERR_BACKUP_GATING_INVALID')) drop()
    throw error
  }
}

/** Gets accounts back by what a provider or a wallet vouches for. */
export function createDesktopLoginRecovery(ports: RestoringPorts) {
  const { profile, login } = ports
  const { clock, json } = login.services
  const client = createThresholdClient(json)
  const restore = createRestoring(ports, client)

  return {
    /** The nonce has to come back in the provider's token. */
    prepareBrowser(method: 'google' | 'apple'): BrowserPreparation {
      const material = prepareZkMaterial()
      const dispose = () => void material.eph.secretKey.fill(0)

      function credential(idToken: string): RecoveryCredential {
        const { sub, aud, iss, email: owner = '' } = decodeJwtClaims(idToken)
        const { exp, iat } = asRecord(decodeJwtPayload(idToken))
        // Both times are needed for the expiry below, so a token without them is refused here and
        // not during a recovery.
        if (!sub || !aud || !iss || typeof exp !== 'number' || typeof iat !== 'number') {
          throw new DesktopSessionError('ERR_BROWSER_CREDENTIAL')
        }
        const { oidcFreshnessSeconds = Number.POSITIVE_INFINITY } = profile
        // The earlier limit counts, turned from seconds into milliseconds. With exp 4600, iat 1000
        // and a freshness of 360, that is 1360 seconds, hence 1,360,000; without a freshness
        // limit, infinity leaves exp to decide.
        const expiresAt = 1000 * Math.min(exp, iat + oidcFreshnessSeconds)
        let token: string | undefined = idToken
        const drop = () => {
          token = undefined
        }
        // At the very moment of expiresAt the token already counts as expired.
        const valid = () => (clock.serverTimeNow() < expiresAt ? token : undefined)

        return {
          expiresAt,
          get usable() {
            return valid() !== undefined
          },
          async recover(run) {
            // Read once, so this run keeps its token even if the credential is dropped meanwhile.
            const proof = valid()
            if (proof === undefined) throw new DesktopSessionError('ERR_AUTHORIZATION_EXPIRED')
            const restoring = restore({
              run,
              identity: { method, owner },
              start: (recovery, password) =>
                recovery.recoverOidcSession(material, proof, method, iss, password),
            })
            return heedRefusal(restoring, drop)
          },
          dispose() {
            drop()
            dispose()
          },
        }
      }

      return { nonce: material.nonce, credential, dispose }
    },

    /** The wallet's owner signs for one question to the nodes: a second one takes another signature. */
    async authorizeWallet(wallet: WalletSession, signal: AbortSignal): Promise<RecoveryCredential> {
      const { address, peerName } = wallet
      const signChallenge = signWithWallet(wallet, signal)
      // This is where the wallet is asked to sign, before any recovery runs.
      const proof = await client.buildWeb3Gate(
        { address: hexToBytes(address), signChallenge },
        'read',
      )
      let usable = true
      const drop = () => {
        usable = false
      }

      return {
        get usable() {
          return usable
        },
        async recover(run) {
          if (!usable) throw new DesktopSessionError('ERR_AUTHORIZATION_EXPIRED')
          // Signatures during the recovery follow the signal of the run, not the one that
          // authorizeWallet was given.
          const sign = signWithWallet(wallet, run.signal)
          const restoring = restore({
            run,
            identity: { method: 'wallet', owner: address, walletId: walletIdFromName(peerName) },
            wallet: {
              // The proof signed above answers the read purpose without troubling the owner again;
              // other purposes build their own.
              buildWeb3Gate: async (owner, purpose) =>
                purpose === 'read' ? proof : client.buildWeb3Gate(owner, purpose),
              recoverSharesWeb3(question) {
                // Dropped before the question is sent, so the proof counts as spent even if the
                // call fails.
                drop()
                return client.recoverSharesWeb3(question)
              },
            },
            start: (recovery, password) =>
              recovery.recoverWalletSession({
                address,
                password,
                async web3SignChallenge(challenge) {
                  // The caller can throw from either report to stop the recovery. When signing
                  // fails, the second report is left out and the error itself tells of it.
                  run.onWalletSigning?.(true)
                  const signature = await sign(challenge)
                  run.onWalletSigning?.(false)
                  return signature
                },
              }),
          })
          return heedRefusal(restoring, drop)
        },
        dispose() {
          drop()
          proof.eph.secretKey.fill(0)
        },
      }
    },
  }
}
