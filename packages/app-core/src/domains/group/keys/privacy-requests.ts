import type { PrivacyRosterMember } from '../../../gateways/index.ts'
import { bytesToHex, hexToBytes, messageOf, sleep } from '../../../lib/index.ts'
import type { Message } from '../../../lib/proto/index.ts'
import { pendingGroupWork } from '../pending-group-work.ts'
import type { PrivacyKeyReq } from '../traffic/index.ts'
import type { GroupKeyPorts } from './ports.ts'
import { readKeyUpdate } from './privacy-claims.ts'
import type { PrivacyKeys } from './privacy-keys.ts'
import type { PrivacyMember, PrivacyMemberships } from './privacy-member.ts'
import {
  GROUP_REKEY_FALLBACK_MS,
  gateKeyOf,
  missingSince,
  ROUNDS_BEFORE_REKEY,
} from './recovery.ts'
import { makeRoom } from './small-table.ts'

const REQUEST_SPACING_MS = 20_000
/** For a device that can neither read nor write before it is answered. */
const KEYLESS_SPACING_MS = 3_000
const PRIVACY_KEY_REQ_FRESH_MS = 60_000
const PRIVACY_KEY_REQ_MEMBER_WAIT_MS = 1_000
const PRIVACY_KEY_REQ_MEMBER_JITTER_MS = 3_000
const MAX_ANSWERED = 512
/** Whoever sends more within seconds wants to keep others from answering. */
const MAX_HEARD = 64

/** An account's devices share the key, and can take the same number. */
const requestId = (groupId: string, signPub: string, sentAt: number): string =>
  `${groupId}:${signPub}:${sentAt}`

/** One that others may answer first, with the key updates that were sent since. */
interface Question extends PrivacyKeyReq {
  readonly sentAt: number
  readonly heard: Message[]
}

const sentAtOf = ({ serverTimestamp = 0, timestamp }: Message): number =>
  serverTimestamp || timestamp

/** Members of a privacy group ask the whole group for its keys, and one of those who have them answers. */
export function createPrivacyRequests(
  ports: GroupKeyPorts,
  { isStill, isOwner, memberOf, nextSend, rekey }: PrivacyMemberships,
  { distributePrivacyGroupKey, forgetSealed }: PrivacyKeys,
) {
  const {
    engine,
    privacyGateway,
    groups,
    keyring,
    announcements,
    groupState,
    timeline,
    wire,
    keyRecoveryGate,
  } = ports
  const { serverTimeNow } = engine
  /** Each request comes live and again by pull. The own ones are not for this device to answer. */
  const answered = new Set<string>()
  const requestedAt = new Map<string, number>()
  /** When the group heard a request of this device last. */
  const askedAt = new Map<string, number>()
  const repeatOnce = pendingGroupWork<string, void>()
  const questions = new Set<Question>()

  function isNew(id: string): boolean {
    if (answered.has(id)) return false
    makeRoom(answered, MAX_ANSWERED)
    answered.add(id)
    return true
  }

  /** Never fails. */
  async function sendPrivacyKeyReq(groupId: string): Promise<void> {
    const group = `group=${groupId.slice(0, 8)}`
    try {
      const member = await memberOf(groupId)
      const send = member && (await nextSend(member))
      if (!send) return
      isNew(requestId(groupId, member.signPub, send.ts))
      askedAt.set(groupId, send.ts)
      await wire.publishPrivacyKeyReq(send)
      console.log(`[relay-service] ↗ 已发隐私群补钥请求信标 ${group}`)
    } catch (error) {
      console.warn(`[relay-service] 补钥请求信标发送失败(忽略): ${group}`, messageOf(error))
    }
  }

  function maybeSendPrivacyKeyReq(groupId: string): void {
    const now = serverTimeNow()
    const last = requestedAt.get(groupId)
    if (last !== undefined && Math.abs(now - last) < REQUEST_SPACING_MS) return
    requestedAt.set(groupId, now)
    void sendPrivacyKeyReq(groupId)
  }

  /**
   * Anybody can send a key update. An answer names whoever has asked, and the owner or another member
   * has signed it.
   */
  async function isAnswered({ gid, signPubHex, heard }: Question): Promise<boolean> {
    const member = heard.length > 0 ? await memberOf(gid) : undefined
    if (!member) return false
    const { self, gk } = member
    const ownerAnon = await ports.gk.getGroupOwnerAnon(self.did, gid)

    function hasAnswer(roster: readonly PrivacyRosterMember[]): boolean {
      const active = roster.filter(({ status }) => status === 'active')
      const asker = active.find(({ signPub }) => signPub === signPubHex)
      const signers = active.map(({ signPub }) => signPub).concat(ownerAnon ?? [])
      return heard.some((message) => {
        const names = readKeyUpdate(message)?.entries.map(({ boxPub }) => bytesToHex(boxPub))
        if (!asker || !names?.includes(asker.boxPub)) return false
        const prefix = bytesToHex(message.messageId?.senderDeviceId ?? new Uint8Array())
        const signer = signers.find((signPub) => signPub.startsWith(prefix))
        return (
          signer && wire.claimKeyUpdate(message, gk.box, hexToBytes(signer)).status !== 'invalid'
        )
      })
    }
    if (hasAnswer(privacyGateway.cachedPrivacyRoster(gid, gk))) return true
    return hasAnswer((await privacyGateway.getPrivacyRoster(gid, gk)).members)
  }

  /** Members let the owner go first, and each other: one answer is enough. */
  async function answer({ gid, signPubHex }: PrivacyKeyReq, sentAt: number): Promise<void> {
    if (!isOwner(gid)) {
      const question: Question = { gid, signPubHex, sentAt, heard: [] }
      questions.add(question)
      const jitter = Math.random() * PRIVACY_KEY_REQ_MEMBER_JITTER_MS
      await sleep(PRIVACY_KEY_REQ_MEMBER_WAIT_MS + jitter)
      questions.delete(question)
      if (await isAnswered(question)) return
    }
    await distributePrivacyGroupKey(gid, signPubHex)
  }

  const hasKey = async ({ self, groupId }: PrivacyMember): Promise<boolean> =>
    (await keyring.readGroupKeys(self.did, groupId)).length > 0

  async function askAgain(groupId: string): Promise<void> {
    const member = await memberOf(groupId)
    if (!member || (await hasKey(member))) return
    const since = Math.abs(serverTimeNow() - (askedAt.get(groupId) ?? 0))
    if (since < KEYLESS_SPACING_MS) await sleep(KEYLESS_SPACING_MS - since)
    if ((await isStill(member)) && !(await hasKey(member))) await sendPrivacyKeyReq(groupId)
  }

  /** With this key, all can go on; what was sealed under lost ones stays closed. */
  async function rekeyPrivacyOwner(groupId: string): Promise<void> {
    const member = isOwner(groupId) ? await memberOf(groupId) : undefined
    if (!member || (await hasKey(member))) return
    try {
      if (!(await rekey(member))) return
    } catch (error) {
      const what = '群主换机重钥失败(CAS 冲突/未部署?下轮重试):'
      console.warn(`[relay-service] ${what}`, messageOf(error))
      return
    }
    groupState.clearKeyRecovery(groupId)
    groups.setGroupRecovering(groupId, false)
    void timeline
      .flushOutboxForGroup(groupId)
      .catch((error: unknown) => console.warn('[privacy] waiting texts:', messageOf(error)))
    forgetSealed(groupId)
    await distributePrivacyGroupKey(groupId, undefined, true)
    void announcements.resealAnnouncementIfNeeded(member.self.did, groupId, true).catch(() => {})
    console.log(`[relay-service] ✓ 群主换机自动重钥 group=${groupId.slice(0, 8)}`)
  }

  async function recoverOwner(member: PrivacyMember): Promise<void> {
    const { groupId } = member
    if (!(await isStill(member)) || (await hasKey(member))) return
    const { keyRecovery } = groupState
    if (!keyRecovery.has(groupId)) {
      const since = await missingSince(ports, groupId)
      if (!(await isStill(member))) return
      keyRecovery.set(groupId, { since, rounds: 0 })
    }
    const progress = keyRecovery.get(groupId)
    if (!progress) return
    groups.setGroupRecovering(groupId, true)
    maybeSendPrivacyKeyReq(groupId)
    progress.rounds++
    const hasWaited = serverTimeNow() - progress.since >= GROUP_REKEY_FALLBACK_MS
    if (hasWaited && progress.rounds >= ROUNDS_BEFORE_REKEY && (await isStill(member))) {
      await rekeyPrivacyOwner(groupId)
    }
  }

  return {
    sendPrivacyKeyReq,

    /** Whether a key that was given at this time may answer a request of this device. */
    mayAnswerPrivacyKeyReq(groupId: string, givenAt: number): boolean {
      const asked = askedAt.get(groupId)
      return asked !== undefined && Math.abs(givenAt - asked) < PRIVACY_KEY_REQ_FRESH_MS
    },

    /** However often it is called, the group hears it rarely. */
    maybeSendPrivacyKeyReq,

    /**
     * A key has gone out. Where that was for somebody else and this device has none, the members may
     * take its own question for answered.
     */
    repeatPrivacyKeyReq(groupId: string): void {
      repeatOnce(groupId, () => askAgain(groupId)).catch((error) =>
        console.warn('[privacy] key request not repeated:', messageOf(error)),
      )
    },

    /** For each that comes. What a store has can be from before the question. */
    notePrivacyKeyUpdateSeen(message: Message, isLive: boolean): void {
      const groupId = bytesToHex(readKeyUpdate(message)?.groupId ?? new Uint8Array())
      for (const { gid, sentAt, heard } of questions) {
        const isLater = isLive || sentAtOf(message) >= sentAt
        if (gid === groupId && isLater && heard.length < MAX_HEARD) heard.push(message)
      }
    },

    answerPrivacyKeyReq(message: Message, request: PrivacyKeyReq, isLive: boolean): void {
      const sentAt = sentAtOf(message)
      if (!isLive && serverTimeNow() - sentAt > PRIVACY_KEY_REQ_FRESH_MS) return
      if (!isNew(requestId(request.gid, request.signPubHex, message.timestamp))) return
      answer(request, sentAt).catch((error) =>
        console.warn('[privacy] key reply failed:', messageOf(error)),
      )
    },

    /** For an owner without any key: asks the own devices and the members, and at last makes a new one. */
    async ownerRekeyPrivacyIfMissing(groupId: string): Promise<void> {
      const member = isOwner(groupId) ? await memberOf(groupId) : undefined
      if (!member) return
      await keyRecoveryGate.run(gateKeyOf(member.self, groupId), () => recoverOwner(member))
    },
  }
}
