import { UNKNOWN_MSG_TYPE } from '../../../gateways/index.ts'
import { bytesToHex, canonicalDid, didKey, messageOf } from '../../../lib/index.ts'
import { MSG_TYPE } from '../../../lib/proto/index.ts'
import type { MessageSource } from '../../message/chat/receive/index.ts'
import {
  decodeCallSignal,
  decodeEnvelope,
  fromEnvPreview,
  isAnyCallMessageType,
  REACTION_OP,
} from '../../message/chat/wire/index.ts'
import type { Editor } from '../../message/flows/index.ts'
import { suffixedRowId } from '../../message/timeline/index.ts'
import type { GroupLeavings } from './leavings.ts'
import type { GroupMutes } from './mutes.ts'
import type { GroupMessageItem, PrivacyGroupMessageItem } from './normal-transport.ts'
import type { GroupTrafficPorts } from './ports.ts'
import type { GroupReceipts } from './read-receipts.ts'
import type { Round } from './round.ts'
import type { ArrivedGroupMessage } from './rows.ts'
import { meetingText } from './senders.ts'
import {
  isAnnouncementKeyFrame,
  isMeetingFrame,
  parseAnnouncementKey,
  parseGroupSystem,
  parseMeetingRecord,
} from './text-frames.ts'

type Item = GroupMessageItem | PrivacyGroupMessageItem

const logFailure = (what: string) => (error: unknown) => console.warn(what, messageOf(error))

export type GroupMerge = ReturnType<typeof createGroupMerge>

interface MergeParts {
  readonly mutes: GroupMutes
  readonly leavings: GroupLeavings
  refreshGroupSubs(): void
  noteOwnDevice: GroupReceipts['noteOwnDevice']
}

const LIVE_MAX = 5_000

/** What becomes of a group's message once it is opened, whichever way it came. */
export function createGroupMerge(
  {
    engine,
    groups,
    groupState,
    timeline,
    visible,
    meetings,
    keyTimes,
    callEventIngress,
    keys,
  }: GroupTrafficPorts,
  parts: MergeParts,
) {
  const { serverTimeNow } = engine
  const { mutes, leavings, refreshGroupSubs } = parts
  /**
   * What came live. The store has a copy of each, which either finds its row or is of a chat that the
   * user has deleted meanwhile.
   */
  const shownLive = new Set<string>()

  /** False where the message is none of the account's history. */
  function isWanted({ rawGroupId, ts }: Item): boolean {
    if (groups.getMyGroup(rawGroupId)) return !visible.isBeforeVisibleFrom(rawGroupId, ts)
    refreshGroupSubs()
    return false
  }

  const stampOf = ({ stampedAt }: Item): number => stampedAt || serverTimeNow()

  /**
   * Whoever was removed still has the old keys. What they write counts no more once this device has
   * got a newer one.
   */
  async function isFromOutside(item: Item, senderHex: string, round: Round): Promise<boolean> {
    const self = engine.session()
    if (!self || item.fromMe) return false
    const stamp = stampOf(item)
    if (await leavings.isFromGone(round, senderHex, stamp)) {
      console.warn('[merge] 发送者已退群,丢弃其消息 id=', item.id)
      return true
    }
    const times = await keyTimes.timesOf(self.did, item.rawGroupId)
    const isSuperseded = [...times].some(
      ([epoch, at]) => Number(epoch) > item.keyEpoch && at < stamp,
    )
    if (!isSuperseded) return false
    const standing = await round.standing(senderHex)
    if (standing === 'active' || standing === 'left') return false
    console.warn('[merge] 发送者已不在群内,丢弃其旧钥消息 id=', item.id)
    return true
  }

  function applyEdit(
    item: Item,
    targetHexOf: (deviceHex: string) => string | undefined,
    editor: Editor,
  ) {
    const { anchorMsgId, bodyInline = '', linkPreview } = decodeEnvelope(item.raw)
    const deviceHex = bytesToHex(anchorMsgId?.senderDeviceId ?? new Uint8Array())
    const targetHex = deviceHex && targetHexOf(deviceHex)
    if (!anchorMsgId || !targetHex) return
    const targetId = `${targetHex}:${anchorMsgId.senderSeq}`
    const preview = fromEnvPreview(linkPreview)
    timeline.applyIncomingGroupEdit(
      item.rawGroupId,
      targetId,
      bodyInline,
      item.ts,
      { deviceHex: targetHex, ...editor },
      preview,
      item.nonce,
    )
  }

  function applyReaction({ rawGroupId, raw, ts, fromMe }: Item, senderHex: string): void {
    const { reaction } = decodeEnvelope(raw)
    if (!reaction || reaction.targetMsgId.length === 0) return
    const targetId = new TextDecoder().decode(reaction.targetMsgId)
    const op = reaction.op === REACTION_OP.REMOVE ? 'remove' : 'add'
    const reactor = fromMe ? 'me' : senderHex
    // The author has signed this time, and the relay's shows where their clock ran ahead.
    const reactedAt = Math.min(reaction.hlc?.physicalTime || ts, ts)
    timeline.applyIncomingGroupReaction(
      rawGroupId,
      targetId,
      reactor,
      reaction.emoji,
      op,
      reactedAt,
    )
  }

  /** Damaged ones are logged, and change nothing. */
  function attempt(what: string, apply: () => void): void {
    try {
      apply()
    } catch (error) {
      logFailure(what)(error)
    }
  }

  async function show(
    item: Item,
    message: ArrivedGroupMessage,
    round: Round,
    source: MessageSource,
  ): Promise<void> {
    const name = suffixedRowId(message)
    if (source === 'store' && shownLive.delete(name)) return
    // Also what comes live: anybody can send it again.
    if (await timeline.wasDeleted(message)) return
    await round.findRows(message.nonce ? [item.id, message.nonce] : [item.id])
    const { rawGroupId } = item
    // Only whoever leaves meanwhile has no chat any more. After a removal it stays, and gets this too.
    if (!groups.getMyGroup(rawGroupId) && !timeline.conversationIdForGroup(rawGroupId)) return
    timeline.appendIncomingGroupMessage(rawGroupId, message, undefined, round.storedRow)
    if (source === 'store' || !timeline.isPersistReady()) return
    const [oldest] = shownLive
    if (shownLive.size >= LIVE_MAX) shownLive.delete(oldest)
    shownLive.add(name)
  }

  /** A number that the network has is not to be given out again. */
  function noteOwn(senderHex: string, { order }: Item): void {
    engine.noteSent(senderHex, order.seq).catch(logFailure('[merge] own number not kept:'))
  }

  /** Fails while nobody takes the event: its page comes again. */
  async function handOver(item: GroupMessageItem, source: MessageSource): Promise<void> {
    const decoded = decodeCallSignal(item.messageType, item.raw)
    if (!decoded) return
    const self = engine.session()
    if (!self) throw new Error('[call-ingress] group event arrived without an active account')
    const signal = {
      ...decoded,
      peerDid: `did:vq:${item.senderDidHex}`,
      fromSelf: item.fromMe,
      groupId: item.rawGroupId,
    }
    const event = {
      accountDid: canonicalDid(self.did),
      ref: item.id,
      source,
      receivedAt: serverTimeNow(),
      signal,
    }
    if ((await callEventIngress.accept(event)) === 'buffered') {
      throw new Error('[call-ingress] conference runtime is not bound yet')
    }
  }

  /** Notices and records count from the one who may write them, and from others as their words. */
  async function noticeIn(
    item: GroupMessageItem,
    round: Round,
  ): Promise<Partial<ArrivedGroupMessage> | undefined> {
    const { text, senderDidHex, rawGroupId } = item
    const notice = parseGroupSystem(text)
    if (notice !== null) {
      const member = groups
        .getGroupMembers(rawGroupId)
        .find(({ memberRef }) => didKey(memberRef) === senderDidHex)
      const isOwner = member
        ? member.role === 'owner'
        : (await round.record()).owner === senderDidHex
      return isOwner ? { text: notice, system: true } : { text: notice }
    }
    if (!isMeetingFrame(text)) return {}
    const meeting = parseMeetingRecord(text)
    if (!meeting) return
    const shown = meetingText(meetings, meeting)
    if (didKey(meeting.hostDid) !== senderDidHex) return { text: shown }
    if (meeting.kind === 'ended') meetings.notifyMeetingEnded?.(rawGroupId, meeting)
    return { text: shown, meeting }
  }

  /** Fails with `UNANSWERED` where the store must be asked and does not answer. */
  async function mergeGroup(
    item: GroupMessageItem,
    round: Round,
    source: MessageSource = 'store',
  ): Promise<void> {
    const { rawGroupId, id, text, ts, order, messageType, senderDidHex, fromMe } = item
    const self = engine.session()
    if (!self || !isWanted(item) || (await isFromOutside(item, senderDidHex, round))) return
    groupState.absorbGroupHlc(rawGroupId, order, fromMe)
    if (fromMe) parts.noteOwnDevice(rawGroupId, order.dev)
    if (fromMe && order.dev === self.deviceId) noteOwn(order.dev, item)
    const senderDid = `did:vq:${senderDidHex}`

    if (messageType === MSG_TYPE.EDIT) {
      return attempt('[merge] 群 EDIT 解析失败:', () =>
        applyEdit(item, (deviceHex) => deviceHex, { did: senderDid }),
      )
    }
    if (messageType === MSG_TYPE.REACTION) {
      return attempt('[merge] 群 REACTION 解析失败:', () => applyReaction(item, senderDidHex))
    }
    if (messageType === UNKNOWN_MSG_TYPE) {
      console.warn('[merge] 群消息类型未知(见上一条 store 警告),已丢弃 id=', id)
      return
    }
    if (!fromMe && (await mutes.isSilenced(round, item, stampOf(item), source))) {
      const sender = senderDidHex.slice(0, 8)
      console.warn(`[merge] 发送者处于禁言中,丢弃该群消息 sender=${sender} id=${id}`)
      return
    }
    if (isAnyCallMessageType(messageType)) return handOver(item, source)

    const notice = await noticeIn(item, round)
    if (!notice) return
    if (notice.system && order.dev !== self.deviceId) {
      if (source !== 'store') keys.noteArrival(rawGroupId) // or a removal, whose key is on its way
      if (fromMe) keys.noteOwnNotice(rawGroupId, notice.text ?? text, item.keyEpoch)
    }
    await show(item, { id, text, ts, order, senderDid, fromMe, ...notice }, round, source)
  }

  async function mergeGroupPrivacy(
    item: PrivacyGroupMessageItem,
    round: Round,
    source: MessageSource = 'store',
  ): Promise<void> {
    const { rawGroupId, id, text, ts, order, messageType, senderSignPubHex, pseudonym } = item
    const { fromMe, nonce } = item
    if (!isWanted(item) || (await isFromOutside(item, senderSignPubHex, round))) return
    groupState.absorbGroupHlc(rawGroupId, order, fromMe)
    // The account's devices share the key, and with it the numbers.
    if (fromMe) noteOwn(senderSignPubHex, item)

    if (messageType === UNKNOWN_MSG_TYPE) {
      console.warn('[merge] 隐私群消息类型未知,已丢弃 id=', id)
      return
    }
    if (messageType === MSG_TYPE.EDIT) {
      // The anchor has room for the start of a key only.
      const ownHex = (deviceHex: string) =>
        senderSignPubHex.startsWith(deviceHex) ? senderSignPubHex : undefined
      return attempt('[merge] 隐私群 EDIT 解析失败:', () =>
        applyEdit(item, ownHex, { privacy: true }),
      )
    }
    if (messageType === MSG_TYPE.REACTION) {
      return attempt('[merge] 隐私群 REACTION 解析失败:', () =>
        applyReaction(item, senderSignPubHex),
      )
    }
    if (isAnnouncementKeyFrame(text)) {
      const key = parseAnnouncementKey(text)
      if (!key) return
      keys.takePrivacyAnnouncementKey(rawGroupId, key).catch(logFailure('[announce] 收公告钥失败:'))
      return
    }
    // Nobody writes notices into these groups but to deceive.
    if (parseGroupSystem(text) !== null || isMeetingFrame(text)) return
    const senderSignPub = senderSignPubHex
    const message = { id, text, ts, order, senderSignPub, pseudonym, fromMe, nonce }
    await show(item, message, round, source)
  }

  return { mergeGroup, mergeGroupPrivacy, forgetLive: () => shownLive.clear() }
}
