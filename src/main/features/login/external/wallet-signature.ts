import { bytesToHex, hexToBytes, isWalletId, type WalletId } from '@quorl/app-core/lib'
import type { WalletSession } from '@quorl/platform-desktop/login'
import { DesktopSessionError } from '../../../desktop/session-error.ts'

const SIGNATURE = /^0x[0-9a-f]{130}$/i

/** What the owner's "no" comes as. */
const REFUSALS = [4001, 5000]

/** The work itself goes on, without anybody to hear of it. */
async function unlessAborted<T>(signal: AbortSignal, work: Promise<T>): Promise<T> {
  const { promise: aborted, reject } = Promise.withResolvers<never>()
  const stop = () => reject(signal.reason)
  signal.addEventListener('abort', stop)
  try {
    return await Promise.race([work, aborted])
  } finally {
    signal.removeEventListener('abort', stop)
  }
}

/** Asks the wallet's owner, who may take their time. */
export const signWithWallet =
  ({ address, provider }: WalletSession, signal: AbortSignal) =>
  async (challenge: Uint8Array): Promise<Uint8Array> => {
    signal.throwIfAborted()
    const params = [`0x${bytesToHex(challenge)}`, address]
    const request = provider.request({ method: 'personal_sign', params })
    const answer = await unlessAborted(signal, request).catch((error) => {
      if (!REFUSALS.includes(Object(error).code)) throw error
      throw new DesktopSessionError('ERR_SIGNATURE_REJECTED')
    })
    if (typeof answer === 'string' && SIGNATURE.test(answer)) return hexToBytes(answer)
    throw new DesktopSessionError('ERR_WALLET_SIGNATURE')
  }

/** Wallets call themselves "MetaMask Wallet" and the like, and nobody checks that it is a text. */
export function walletIdFromName(name: unknown): WalletId | undefined {
  const text = typeof name === 'string' ? name.toLowerCase() : ''
  const known = (['metamask', 'okx', 'trust'] as const).find((id) => text.includes(id))
  return known ?? (isWalletId(text) ? text : undefined)
}
