import { didKey, messageOf, settledWithin, sleep } from '../../../lib/index.ts'
import type { DeviceSession } from '../../identity/device/index.ts'
import { chainPosition } from '../key-chain.ts'
import type { GroupKind } from '../membership.ts'
import { pendingGroupWork } from '../pending-group-work.ts'
import type { KeyDistribution } from './distribution.ts'
import type { KeyDebtBook } from './key-debts.ts'
import type { GroupKeyPorts } from './ports.ts'
import type { PrivacyKeys } from './privacy-keys.ts'
import type { PrivacyMemberships } from './privacy-member.ts'
import type { createPrivacyRequests } from './privacy-requests.ts'

/** Then the text goes out as it is. */
const PATIENCE_MS = 10_000
/** For a store that did not answer the last time either. */
const LITTLE_PATIENCE_MS = 500
const RETRY_MS = 500
/** A key that is on the way has come by then. */
const KEY_COMES_MS = 5_000
/** Much is written in a row, and the store is asked once for it. */
const ANSWER_HOLDS_MS = 3_000

/** What this device knows of a group's store. */
interface Watch {
  /** When it was asked last. Undefined where somebody may have joined unheard since. */
  askedAt?: number
  /** How often it has answered. */
  answers: number
  /** It did not, the last time that it was waited for. */
  isSilent: boolean
  /** The key of this epoch did not come while it was waited for: nobody waits for it again. */
  givenUp?: number
}

/**
 * What is sealed with a key from before they joined, newcomers can never read, and whoever was removed
 * can read what is sealed with the last key that they had. Members learn of neither before somebody
 * writes with the next key, so they ask the store.
 */
export function createNewcomerWatch(
  ports: GroupKeyPorts,
  debts: KeyDebtBook,
  { followLastJoin, replaceKey, settleDebts }: KeyDistribution,
  { isOwner, memberOf, rekey }: PrivacyMemberships,
  { distributePrivacyGroupKey }: PrivacyKeys,
  { maybeSendPrivacyKeyReq }: ReturnType<typeof createPrivacyRequests>,
) {
  const lookOnce = pendingGroupWork<Watch, void>()
  const watches = new Map<string, Watch>()

  const newestPlace = async ({ did }: DeviceSession, groupId: string, kind: GroupKind) => {
    const newest = (await ports.readGroupKeys(did, groupId)).at(-1)
    return newest && chainPosition(kind, newest.epoch)
  }

  /**
   * This one and the next answer the epoch whose key is still missing here. One that nobody's joining
   * began is that of a removal: its key is on the way.
   */
  async function missingOf(
    self: DeviceSession,
    groupId: string,
    kind: GroupKind,
    epoch: number,
  ): Promise<number | undefined> {
    if (((await newestPlace(self, groupId, kind)) ?? 0) >= epoch) return
    // Or this device has yet to make it, before it seals anything.
    return (await debts.read(self.did, groupId)).removed.size > 0 ? undefined : epoch
  }

  async function followPrivacyJoins(
    self: DeviceSession,
    groupId: string,
  ): Promise<number | undefined> {
    const member = await memberOf(groupId)
    const newest = await newestPlace(self, groupId, 'privacy')
    if (!member || newest === undefined) return
    const { gk } = member
    const { keyEpoch } = await ports.checkPrivacyMember(groupId, gk.sign.publicKey)
    if (keyEpoch <= newest) return
    // Whoever holds a newcomer's key takes them to have it: derived here, it also goes out.
    if (!ports.connected()) return keyEpoch
    await distributePrivacyGroupKey(groupId)
    const active = ports
      .cachedPrivacyRoster(groupId, gk)
      .filter(({ status }) => status === 'active')
    const reached = (await newestPlace(self, groupId, 'privacy')) ?? 0
    if (active.some(({ joinedEpoch }) => joinedEpoch > reached)) return keyEpoch
    return missingOf(self, groupId, 'privacy', keyEpoch)
  }

  async function followNormalJoins(
    self: DeviceSession,
    groupId: string,
  ): Promise<number | undefined> {
    const newest = await newestPlace(self, groupId, 'normal')
    if (newest === undefined) return
    const group = await ports.getGroup(groupId)
    if (!group || group.keyEpoch <= newest) return
    if (!(await followLastJoin(self, groupId))) return group.keyEpoch
    return missingOf(self, groupId, 'normal', group.keyEpoch)
  }

  /** For a removal by another own device that has gone before it could make the key. */
  async function makeUp(self: DeviceSession, groupId: string, kind: GroupKind): Promise<void> {
    if (kind === 'normal') {
      await replaceKey(self, groupId, [])
      void settleDebts(self, groupId)
      return
    }
    const member = await memberOf(groupId)
    if (member && (await rekey(member))) await distributePrivacyGroupKey(groupId, undefined, true)
  }

  /** Goes on until the newest key is here, or there is no hope for it. */
  async function look(
    self: DeviceSession,
    groupId: string,
    kind: GroupKind,
    watch: Watch,
  ): Promise<void> {
    const follow = kind === 'privacy' ? followPrivacyJoins : followNormalJoins
    const begunAt = performance.now()
    const waited = () => performance.now() - begunAt
    let missing: number | undefined
    while (ports.sameAccount(self) && waited() < PATIENCE_MS) {
      try {
        missing = await follow(self, groupId)
        watch.answers++
        if (missing === undefined || missing === watch.givenUp) return
      } catch {
        // Nobody knows whether a key is missing.
      }
      await sleep(RETRY_MS)
      if (kind === 'privacy') maybeSendPrivacyKeyReq(groupId)
      if (isOwner(groupId) && waited() > KEY_COMES_MS) {
        await makeUp(self, groupId, kind).catch((error) =>
          console.warn('[group-key-flow] key after a removal elsewhere:', messageOf(error)),
        )
      }
    }
    watch.givenUp = missing
  }

  return {
    /**
     * To be called before a text is sealed. Where the store answers, that costs a request now and then;
     * where it does not, only the first text waits for long. Never fails.
     */
    async awaitNewcomers(groupId: string, kind: GroupKind): Promise<void> {
      const self = ports.session()
      if (!self) return
      const place = `${didKey(self.did)}/${groupId}`
      const watch = watches.get(place) ?? { answers: 0, isSilent: false }
      watches.set(place, watch)
      const now = ports.serverTimeNow()
      const { answers, askedAt, isSilent } = watch
      if (askedAt !== undefined && Math.abs(now - askedAt) < ANSWER_HOLDS_MS) return

      const end = lookOnce(watch, () => look(self, groupId, kind, watch))
      const hasEnded = await settledWithin(isSilent ? LITTLE_PATIENCE_MS : PATIENCE_MS, end)
      const hasAnswered = watch.answers > answers
      // It answers again, and a key is on its way.
      if (isSilent && !hasEnded && hasAnswered) await settledWithin(PATIENCE_MS, end)
      watch.isSilent = !hasAnswered
      watch.askedAt = now
    },

    /** Somebody may have joined unheard: this group, or any. */
    forgetNewcomers(groupId = ''): void {
      for (const [place, { isSilent }] of watches) {
        if (place.endsWith(groupId)) watches.set(place, { answers: 0, isSilent })
      }
    },
  }
}
