import { verifyGrant } from '@quorl/crypto-app-sdk'
import type { AccountGateway } from '../../../../gateways/index.ts'
import { bytesToHex, messageOf, singleFlight } from '../../../../lib/index.ts'
import { wireBundleToSdk } from '../wire/index.ts'
import type { ParsedMessage } from './parsed-message.ts'

/** A stranger's forgeries must not make this device ask the store for each of them. */
const REFRESH_AFTER_MS = 60_000

/** The identity keys of accounts in hex, read from their stores once. */
export function createAccountKeys({
  storeGetAccountIK,
}: Pick<AccountGateway, 'storeGetAccountIK'>) {
  const known = new Map<string, { key: string; at: number }>()

  const load = singleFlight(async (accountHex: string): Promise<void> => {
    const { accountIkPub, valid } = await storeGetAccountIK(`did:vq:${accountHex}`)
    const found = `${accountIkPub.slice(0, 8) || '(空!)'} valid=${valid}`
    console.log(`[getPeerAccountIk] peer=${accountHex.slice(0, 8)} ik=${found}`)
    if (valid && accountIkPub) known.set(accountHex, { key: accountIkPub, at: performance.now() })
    else known.delete(accountHex)
  })

  /** Whether the account may have got another key since its key was read. */
  function isOutdated(accountHex: string, { bundle }: ParsedMessage): boolean {
    const entry = known.get(accountHex)
    if (!entry || !bundle.grant || performance.now() - entry.at < REFRESH_AFTER_MS) return false
    return !verifyGrant(wireBundleToSdk({ ...bundle, wraps: [] }, '').grant, entry.key)
  }

  return {
    /** Undefined where it has not been read, or the account has none, or is revoked. */
    getPeerAccountIk: (accountHex: string): string | undefined => known.get(accountHex)?.key,

    /** Reads what these messages need. Never fails; nobody does this under the session lock. */
    async warmPeerAccountIks(messages: readonly ParsedMessage[]): Promise<void> {
      const accounts = messages
        .map((message) => ({ message, accountHex: bytesToHex(message.sender) }))
        .filter(
          ({ message, accountHex }) => !known.has(accountHex) || isOutdated(accountHex, message),
        )
      const missing = new Set(accounts.map(({ accountHex }) => accountHex).filter(Boolean))
      for (const result of await Promise.allSettled([...missing].map(load))) {
        if (result.status === 'fulfilled') continue
        console.warn('[getPeerAccountIk]', messageOf(result.reason))
      }
    },
  }
}
