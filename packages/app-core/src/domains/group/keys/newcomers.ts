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
import {
  isHopeful,
  lessonOf,
  nextStep,
  PATIENCE_MS,
  RETRY_MS,
  type StoreKnowledge,
} from './store-knowledge.ts'

/** A key that is on the way has come by then. */
const KEY_COMES_MS = 5_000

interface Knowledge extends StoreKnowledge {
  /** A gap that was given up before a time away: its keys may have come to the stores since. */
  readonly doubted?: string
}

const NOTHING: Knowledge = { news: 0, isSilent: false }

/** What the store says of a group's newest key. */
interface Newest {
  readonly epoch: number
  readonly ownerDid?: string
}

/**
 * What is sealed with a key from before they joined, newcomers can never read, and whoever was removed
 * can read what is sealed with the last key that they had. Members learn of neither before somebody
 * writes with the next key, so they ask the store.
 */
export function createNewcomerWatch(
  { engine, gateway, privacyGateway, groups, keyring, traffic }: GroupKeyPorts,
  debts: KeyDebtBook,
  { followLastJoin, replaceKey, settleDebts }: KeyDistribution,
  { isOwner, memberOf, rekey }: PrivacyMemberships,
  { distributePrivacyGroupKey }: PrivacyKeys,
  { maybeSendPrivacyKeyReq }: ReturnType<typeof createPrivacyRequests>,
) {
  const askOnce = pendingGroupWork<string, void>()
  /** By account and group. */
  const stores = new Map<string, Knowledge>()
  /** When the connection was given up last. */
  let lostAt = 0

  const knownOf = (place: string): Knowledge => stores.get(place) ?? NOTHING
  const learn = (place: string, more: Partial<Knowledge>): void =>
    void stores.set(place, { ...knownOf(place), ...more })

  /** Somebody may have come unheard to any group, and so may keys. */
  function doubtAll(staysSilent: boolean): void {
    for (const [place, { news, isSilent, givenUp, doubted }] of stores) {
      stores.set(place, {
        news: news + 1,
        isSilent: staysSilent && isSilent,
        doubted: givenUp ?? doubted,
      })
    }
  }

  const newestPlace = async ({ did }: DeviceSession, groupId: string, kind: GroupKind) => {
    const newest = (await keyring.readGroupKeys(did, groupId)).at(-1)
    return newest && chainPosition(kind, newest.epoch)
  }

  async function readNewest(
    groupId: string,
    kind: GroupKind,
    /** Whether somebody waits for it. */
    foreground = false,
  ): Promise<Newest | undefined> {
    if (kind === 'normal') {
      const group = await gateway.getGroup(groupId, { foreground })
      if (!group) return
      // The text then knows of a mute before it leaves. An owner may be changing that just now.
      if (!isOwner(groupId)) groups.setMuteAllUntil(groupId, group.muteAllUntil)
      return { epoch: group.keyEpoch, ownerDid: group.ownerDid }
    }
    const member = await memberOf(groupId)
    if (!member) return
    const { keyEpoch } = await privacyGateway.checkPrivacyMember(groupId, member.gk.sign.publicKey)
    return { epoch: keyEpoch }
  }

  /** Reaches the key that whoever joined last came in with. False where none leads there. */
  async function followJoins(
    self: DeviceSession,
    groupId: string,
    kind: GroupKind,
  ): Promise<boolean> {
    if (kind === 'normal') return followLastJoin(self, groupId)
    const member = await memberOf(groupId)
    // Whoever holds a newcomer's key takes them to have it: derived here, it also goes out.
    if (!member || !engine.connected()) return false
    await distributePrivacyGroupKey(groupId)
    const reached = (await newestPlace(self, groupId, kind)) ?? 0
    return privacyGateway
      .cachedPrivacyRoster(groupId, member.gk)
      .every(({ status, joinedEpoch }) => status !== 'active' || joinedEpoch <= reached)
  }

  /** The keys that are missing here up to the newest one, once the joins are followed. */
  async function findGap(
    self: DeviceSession,
    groupId: string,
    kind: GroupKind,
    { epoch }: Newest,
  ): Promise<string | undefined> {
    const isFollowed = await followJoins(self, groupId, kind)
    const reached = (await newestPlace(self, groupId, kind)) ?? 0
    // An epoch that nobody's joining began is that of a removal: its key is on the way, or this device
    // has yet to make it, before it seals anything.
    const isReached = reached >= epoch || (await debts.read(self.did, groupId)).removed.size > 0
    return isFollowed && isReached ? undefined : `${reached}-${epoch}`
  }

  /** Asks the store, and learns which keys are missing. */
  async function look(
    self: DeviceSession,
    groupId: string,
    kind: GroupKind,
    place: string,
  ): Promise<void> {
    const { news, givenUp, doubted } = knownOf(place)
    const askedAt = engine.serverTimeNow()
    const held = await newestPlace(self, groupId, kind)
    const newest = held === undefined ? undefined : await readNewest(groupId, kind, true)
    const tookMs = Math.abs(engine.serverTimeNow() - askedAt)
    // As after the machine has slept.
    if (tookMs > PATIENCE_MS) throw new Error('the answer is an old one')

    function note(gap?: string): void {
      const answer = { at: engine.serverTimeNow(), tookMs, news, gap }
      learn(place, { answer, isSilent: false, gap })
    }
    if (!newest || held === undefined || newest.epoch <= held) return note()
    const gap = `${held}-${newest.epoch}`
    if (gap === givenUp) return note(gap)

    learn(place, { gap })
    if (gap === doubted && !isOwner(groupId)) {
      if (newest.ownerDid) await engine.pullPeerNow(newest.ownerDid)
      else await traffic().pullGroup(groupId)
      if ((await newestPlace(self, groupId, kind)) === held) {
        learn(place, { givenUp: gap })
        return note(gap)
      }
    }
    note(await findGap(self, groupId, kind, newest))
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

  /** Never fails. */
  async function ask(
    self: DeviceSession,
    groupId: string,
    kind: GroupKind,
    place: string,
    isOverdue: () => boolean,
  ): Promise<void> {
    learn(place, { endedAt: undefined })
    let hasAnswered = true
    try {
      await look(self, groupId, kind, place)
    } catch {
      hasAnswered = false // nobody knows whether a key is missing
    }
    learn(place, { endedAt: engine.serverTimeNow() })
    if (hasAnswered && !isHopeful(knownOf(place))) return

    if (kind === 'privacy') maybeSendPrivacyKeyReq(groupId)
    if (isOverdue() && isHopeful(knownOf(place)) && isOwner(groupId)) {
      await makeUp(self, groupId, kind).catch((error) =>
        console.warn('[group-key-flow] key after a removal elsewhere:', messageOf(error)),
      )
    }
  }

  const placeOf = ({ did }: DeviceSession, groupId: string): string => `${didKey(did)}/${groupId}`

  /**
   * To be called before a text is sealed. Where the store answers, that costs a request now and then.
   * Only the first text waits for long, and the first after a key or a member has come. Never fails.
   */
  async function awaitNewcomers(groupId: string, kind: GroupKind): Promise<void> {
    const self = engine.session()
    if (!self) return
    const place = placeOf(self, groupId)
    learn(place, {})
    const { news } = knownOf(place)
    const begunAt = performance.now()
    const text = () => ({ news, waitedMs: performance.now() - Math.max(begunAt, lostAt) })
    const isOverdue = () => text().waitedMs > KEY_COMES_MS
    const next = () => nextStep(knownOf(place), text(), engine.serverTimeNow())

    for (let step = next(); step !== 'go on' && engine.sameAccount(self); step = next()) {
      const question = () => ask(self, groupId, kind, place, isOverdue)
      if (step === 'wait') await sleep(RETRY_MS)
      else await settledWithin(RETRY_MS, askOnce(`${place}/${knownOf(place).news}`, question))
    }
    // Without a connection no text leaves, and nobody could have sent a key.
    if (!engine.sameAccount(self) || !engine.connected()) return
    learn(place, lessonOf(knownOf(place), text(), engine.serverTimeNow()))
  }

  return {
    awaitNewcomers,

    /**
     * The same for what shows here only once it has left: it asks no store that has answered since
     * somebody may have come or gone unheard, and waits no longer than a key takes that is on its way.
     */
    async awaitNewcomersBriefly(groupId: string, kind: GroupKind): Promise<void> {
      const self = engine.session()
      if (!self) return
      const known = knownOf(placeOf(self, groupId))
      if (known.answer?.news === known.news && !isHopeful(known)) return
      await settledWithin(KEY_COMES_MS, awaitNewcomers(groupId, kind))
    },

    /**
     * For an owner who was away. Somebody may have come and gone meanwhile: then the group is at an epoch
     * whose key nobody has, and for which each member's next text would wait.
     */
    async makeMissingKey(groupId: string, kind: GroupKind): Promise<void> {
      const self = isOwner(groupId) ? engine.session() : null
      if (!self) return
      const findMissing = async (): Promise<string | undefined> => {
        const held = await newestPlace(self, groupId, kind)
        const newest = held === undefined ? undefined : await readNewest(groupId, kind)
        if (newest && newest.epoch > (held ?? 0)) return findGap(self, groupId, kind, newest)
      }
      const missing = await findMissing()
      if (!missing) return
      await sleep(KEY_COMES_MS) // from another own device
      if (!engine.sameAccount(self) || (await findMissing()) !== missing) return
      await makeUp(self, groupId, kind)
    },

    /** Somebody was heard to come to the group, or to be removed from it. */
    noteArrival(groupId: string): void {
      for (const [place, { news }] of stores) {
        if (place.endsWith(groupId)) learn(place, { news: news + 1, endedAt: undefined })
      }
    },

    /** Nobody has listened for a while. */
    noteAbsence: (): void => doubtAll(true),

    /** The account goes, or gets another connection: a store that was silent may answer by that. */
    forgetStores(): void {
      lostAt = performance.now()
      doubtAll(false)
    },
  }
}
