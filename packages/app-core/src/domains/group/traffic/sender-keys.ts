import type { AccountGateway } from '../../../gateways/index.ts'
import { mapConcurrent, singleFlight } from '../../../lib/index.ts'
import type { ResolveAccountIk } from './normal-transport.ts'

/** Anybody can write to a group: not each of a stranger's forgeries may cost a request. */
const REFRESH_AFTER_MS = 60_000
const GROUP_IK_PREFETCH_CONCURRENCY = 16

/** The identity keys of the accounts that write to groups. */
export function createSenderKeys({ storeGetAccountIK }: Pick<AccountGateway, 'storeGetAccountIK'>) {
  const known = new Map<string, { readonly key?: string; readonly at: number }>()

  const load = singleFlight(async (accountHex: string): Promise<string | undefined> => {
    const { accountIkPub, valid } = await storeGetAccountIK(`did:vq:${accountHex}`)
    const key = valid && accountIkPub ? accountIkPub : undefined
    known.set(accountHex, { key, at: performance.now() })
    return key
  })

  /** Undefined where the account has none, or is revoked. Fails where its store does not answer. */
  const resolveSenderKey: ResolveAccountIk = async (accountHex, fits) => {
    const entry = known.get(accountHex)
    if (entry?.key && fits(entry.key)) return entry.key
    // The account may have got another key since.
    const isFresh = entry !== undefined && performance.now() - entry.at < REFRESH_AFTER_MS
    return isFresh ? entry.key : load(accountHex)
  }

  return {
    resolveSenderKey,

    /** Reads them ahead, as long as somebody wants them. What fails is asked for again later. */
    async warmGroupPageSenders(
      accounts: ReadonlySet<string>,
      isActive: () => boolean,
    ): Promise<void> {
      const missing = [...accounts].filter((accountHex) => !known.has(accountHex))
      await mapConcurrent(missing, GROUP_IK_PREFETCH_CONCURRENCY, async (accountHex) => {
        if (isActive()) await load(accountHex).catch(() => {})
      })
    },
  }
}
