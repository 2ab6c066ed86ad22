import { verifyGrant } from '@quorl/crypto-app-sdk'
import type { AccountGateway } from '../../../../gateways/index.ts'
import { bytesToHex, messageOf, singleFlight } from '../../../../lib/index.ts'
import { wireBundleToSdk } from '../wire/index.ts'
import type { ParsedMessage } from './parsed-message.ts'

/** A stranger's forgeries must not make this device ask the store for each of them. */
const REFRESH_AFTER_MS = 60_000

export type AccountKeys = ReturnType<typeof createAccountKeys>

/** The identity keys of accounts in hex, read from their stores once. */
export function createAccountKeys({
  storeGetAccountIK,
}: Pick<AccountGateway, 'storeGetAccountIK'>) {
  const known = new Map<string, { key: string; at: number }>()

  const load = singleFlight(async (accountHex: string): Promise<string> => {
    const { accountIkPub, valid } = await storeGetAccountIK(`did:vq:${accountHex}`)
    const found = `${accountIkPub.slice(0, 8) || '(空!)'} valid=${valid}`
    console.log(`[getPeerAccountIk] peer=${accountHex.slice(0, 8)} ik=${found}`)
    if (!valid || !accountIkPub) return ''
    known.set(accountHex, { key: accountIkPub, at: performance.now() })
    return accountIkPub
  })

  /** Empty where the account has none or is revoked. */
  const getPeerAccountIk = async (accountHex: string): Promise<string> =>
    known.get(accountHex)?.key ?? load(accountHex)

  /** Whether the account may have got another key since its key was read. */
  function isOutdated(accountHex: string, { bundle }: ParsedMessage): boolean {
    const entry = known.get(accountHex)
    if (!entry || !bundle.grant || performance.now() - entry.at < REFRESH_AFTER_MS) return false
    return !verifyGrant(wireBundleToSdk(bundle, '').grant, entry.key)
  }

  async function warm(message: ParsedMessage): Promise<void> {
    const accountHex = bytesToHex(message.sender)
    if (!accountHex) return
    try {
      await (isOutdated(accountHex, message) ? load(accountHex) : getPeerAccountIk(accountHex))
    } catch (error) {
      console.warn('[getPeerAccountIk]', accountHex.slice(0, 8), messageOf(error))
    }
  }

  return {
    getPeerAccountIk,

    /** Reads what these messages need, so that nobody waits for the network under the lock. */
    async warmPeerAccountIks(messages: readonly ParsedMessage[]): Promise<void> {
      await Promise.all(messages.map(warm))
    },
  }
}
