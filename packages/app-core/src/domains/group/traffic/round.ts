import type { MemberStatus } from '../../../gateways/index.ts'
import { AppCoreError, didKey, hexToBytes } from '../../../lib/index.ts'
import { anchorOfRowId, type ChatMessage } from '../../message/timeline/index.ts'
import type { GroupKind } from '../membership.ts'
import type { GroupTrafficPorts } from './ports.ts'

/** Who fails with this could not judge a message, which then waits for the next pull. */
export const UNANSWERED = 'ERR_GROUP_STORE_UNANSWERED'

export async function askStore<T>(question: Promise<T>): Promise<T> {
  try {
    return await question
  } catch (cause) {
    throw new AppCoreError(UNANSWERED, 'a group could not be looked up', [cause])
  }
}

/** Puts each question once, and only when its answer is needed. */
function askOnce<T>(question: (of: string) => Promise<T>): (of: string) => Promise<T> {
  const answers = new Map<string, Promise<T>>()
  return (of) => {
    const answer = answers.get(of) ?? askStore(question(of))
    answers.set(of, answer)
    return answer
  }
}

type Standing = MemberStatus | 'unknown'

export type Round = ReturnType<typeof createRound>

/**
 * What the group's store and the database say of messages that came together: a live one alone, or a
 * page. They are asked after the messages have come, so that the answers hold for them.
 */
export function createRound(
  { gateway, privacyGateway, timeline }: GroupTrafficPorts,
  groupId: string,
  kind: GroupKind,
) {
  const rows = new Map<string, readonly ChatMessage[]>()

  const records = askOnce(async () => {
    const normal = kind === 'normal' ? await gateway.getGroup(groupId) : null
    const privacy = kind === 'privacy' ? await privacyGateway.getPrivacyGroup(groupId) : null
    return {
      owner: normal ? didKey(normal.ownerDid) : privacy?.ownerAnon,
      // Without a record, nothing says that an epoch does not exist.
      keyEpoch: (normal ?? privacy)?.keyEpoch ?? Number.POSITIVE_INFINITY,
      muteAllUntil: (normal ?? privacy)?.muteAllUntil ?? 0,
    }
  })

  /** What the sender is to the group. The owner of a privacy group need not have a row there. */
  const standing = askOnce(async (senderHex): Promise<Standing> => {
    if (kind === 'normal') {
      const { isMember, status } = await gateway.checkGroupMember(groupId, `did:vq:${senderHex}`)
      return isMember || status !== 'active' ? status : 'unknown'
    }
    const { exists, status } = await privacyGateway.checkPrivacyMember(
      groupId,
      hexToBytes(senderHex),
    )
    if (exists || status !== 'active') return status
    return (await records(groupId)).owner === senderHex ? 'active' : 'unknown'
  })

  return {
    groupId,
    kind,
    /** Whatever it answers is not older. */
    beganAt: performance.now(),
    record: () => records(groupId),
    standing,

    /**
     * Whoever has had a key can derive those that follow, and the newest one is written with. So a
     * message brings none that the group has not reached, or whose author was removed.
     */
    async mayBringKey(senderHex: string, keyEpoch: number): Promise<boolean> {
      if (keyEpoch > (await records(groupId)).keyEpoch) return false
      return ['active', 'left'].includes(await standing(senderHex))
    },

    /** The row of somebody who is or was in a normal group. */
    membership: askOnce((senderHex) => gateway.getMembership(groupId, `did:vq:${senderHex}`)),

    /** Reads what the database has under these ids and nonces, at once for all of them. */
    async findRows(names: readonly string[]): Promise<void> {
      const convId = timeline.conversationIdForGroup(groupId)
      const missing = names.filter((name) => !rows.has(name))
      if (!convId || missing.length === 0) return
      const found = await timeline.findStoredRows(convId, missing)
      const byAnchor = Map.groupBy(found, ({ id }) => anchorOfRowId(id))
      const byNonce = Map.groupBy(found, ({ nonce }) => nonce)
      for (const name of missing) rows.set(name, byAnchor.get(name) ?? byNonce.get(name) ?? [])
    },

    /** By its own id, which may have a suffix, or by its nonce. */
    storedRow: (name: string): ChatMessage | undefined =>
      rows.get(anchorOfRowId(name))?.find(({ id, nonce }) => id === name || nonce === name),
  }
}
