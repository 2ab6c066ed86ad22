import { AccountSyncScope } from '@quorl/protocol-ts'
import { did16 } from '../../../gateways/index.ts'
import {
  AppCoreError,
  anchorFromLocalId,
  bytesToHex,
  type HlcValue,
  hexToBytes,
  type MessageOrder,
  messageOf,
  utf8,
} from '../../../lib/index.ts'
import { type MessageId, MSG_TYPE } from '../../../lib/proto/index.ts'
import type { DeviceSession } from '../../identity/device/index.ts'
import type { SentMessage, TextSendOptions } from '../../message/chat/runtime/index.ts'
import { assertWanted, type PublishPort, SentFailure } from '../../message/chat/send/index.ts'
import {
  encodeEnvelope,
  type LinkPreview,
  parseMention,
  REACTION_OP,
  toEnvPreview,
} from '../../message/chat/wire/index.ts'
import { groupSenderOf } from '../engine.ts'
import type { GroupKey } from '../membership.ts'
import { groupKindOf } from '../records/index.ts'
import type { GroupSend } from './normal-transport.ts'
import type { GroupTrafficPorts, MeetingTexts } from './ports.ts'
import type { PrivacySend } from './privacy-transport.ts'
import { frameGroupSystem, frameMeetingRecord, type MeetingRecord } from './text-frames.ts'
import { addressOf, type SendPlace } from './wire-message.ts'

interface Running {
  readonly self: DeviceSession
  readonly transport: PublishPort
}

const { ACCOUNT_SYNC_SCOPE_MY_GROUPS } = AccountSyncScope

interface SealOptions extends TextSendOptions {
  /** Whoever has made it waits: it shows here only once it has left. */
  readonly isBrief?: boolean
}

const CHANGE: SealOptions = { isBrief: true }

const DEVICE_DIGITS = 32

export const meetingText = (
  { meetingRecordSubtitle, personDisplayName }: MeetingTexts,
  record: MeetingRecord,
): string => `群会议已结束 · ${meetingRecordSubtitle(record, personDisplayName(record.hostDid))}`

export type GroupSenders = ReturnType<typeof createGroupSenders>

/** What the account says in its groups: as itself in normal ones, in others under the group's key. */
export function createGroupSenders(ports: GroupTrafficPorts, refreshGroupSubs: () => void) {
  const { engine, keyring, timeline, meetings, wire, keys } = ports
  const { nextSeq, serverTimeNow } = engine

  function started(what = ''): Running {
    const self = engine.session()
    const transport = engine.transport()
    if (self && transport) return { self, transport }
    throw new Error(`relay-service 未启动${what}`)
  }

  /** Nothing sends an edit or a reaction later, so that whoever makes it hears of it at once. */
  function connected(): Running {
    const now = started()
    if (now.transport.state === 'connected') return now
    throw new AppCoreError('ERR_WAKU_NOT_CONNECTED', 'nothing was sealed')
  }

  /** Fails when another account has come in between, or another connection. */
  function checkCurrent({ self, transport }: Running): void {
    if (engine.sameAccount(self) && engine.transport() === transport) return
    throw new Error('send account changed')
  }

  async function placeOf(
    groupId: string,
    senderHex: string,
    { reuseSeq, noteClock }: TextSendOptions = {},
  ): Promise<SendPlace> {
    const seq = reuseSeq ?? (await nextSeq(senderHex))
    const ts = serverTimeNow()
    const hlc = await engine.advanceSendHlc(bytesToHex(addressOf(groupId)), ts)
    noteClock?.(hlc)
    return { seq, hlc, ts }
  }

  async function takePlace(
    now: Running,
    groupId: string,
    senderHex: string,
    options: TextSendOptions,
  ): Promise<SendPlace> {
    checkCurrent(now) // a number is taken for good
    const place = await placeOf(groupId, senderHex, options)
    checkCurrent(now)
    return place
  }

  /** For notices, which hold no secret: that of a removal goes out while the next key is made. */
  async function noticeSend(
    now: Running,
    groupId: string,
    options: TextSendOptions,
  ): Promise<GroupSend> {
    const { self, transport } = now
    const place = await takePlace(now, groupId, self.deviceId, options)
    return { transport, sender: groupSenderOf(self), groupId, ...place }
  }

  async function normalSend(
    now: Running,
    groupId: string,
    options: SealOptions = {},
  ): Promise<GroupSend> {
    await keys.awaitSafeKey(groupId, 'normal', options.isBrief)
    assertWanted(options)
    return noticeSend(now, groupId, options)
  }

  async function privacySend(
    now: Running,
    groupId: string,
    what: string,
    options: SealOptions,
  ): Promise<{ send: PrivacySend; key: GroupKey }> {
    const { self, transport } = now
    await keys.awaitSafeKey(groupId, 'privacy', options.isBrief)
    const gk = await ports.gk.getGk(self.did, groupId)
    if (!gk) throw new Error(`本地无该隐私群匿名身份(gk),无法${what}`)
    const current = await keyring.currentGroupKey(self.did, groupId)
    if (!current) {
      keys.maybeSendPrivacyKeyReq(groupId) // nothing else does while nobody writes there
      throw new AppCoreError('ERR_GROUP_KEY_MISSING', '隐私群钥未就绪(等群主封钥)')
    }
    assertWanted(options)
    const place = await takePlace(now, groupId, bytesToHex(gk.sign.publicKey), options)
    const key = { epoch: current.keyEpoch, key: current.key }
    return { send: { transport, gk, groupId, ...place }, key }
  }

  /** Once it has its number, a text must not get another: it may have arrived. */
  async function publishText(
    now: Running,
    { seq }: SendPlace,
    { rememberSeq }: TextSendOptions,
    publish: () => Promise<unknown>,
  ): Promise<void> {
    try {
      await rememberSeq?.(seq)
      checkCurrent(now)
      await publish()
    } catch (error) {
      throw new SentFailure(error, seq)
    }
  }

  async function publishInGroup(
    now: Running,
    send: GroupSend,
    text: string,
    options: TextSendOptions,
  ): Promise<SentMessage> {
    const mentionAll = parseMention(text)?.all ?? false
    await publishText(now, send, options, () => wire.publishGroupMessage(send, text, mentionAll))
    console.log(`[relay-service] ✓ 群消息已发 group=${send.groupId.slice(0, 8)} seq=${send.seq}`)
    refreshGroupSubs()
    return { seq: send.seq, deviceHex: now.self.deviceId }
  }

  async function sendGroup(
    groupId: string,
    text: string,
    options: TextSendOptions = {},
  ): Promise<SentMessage> {
    const now = started()
    return publishInGroup(now, await normalSend(now, groupId, options), text, options)
  }

  async function sendPrivacyGroup(
    groupId: string,
    text: string,
    options: TextSendOptions = {},
  ): Promise<SentMessage> {
    const now = started()
    const { send, key } = await privacySend(now, groupId, '发送', options)
    await publishText(now, send, options, () => wire.publishPrivacyGroupMessage(send, key, text))
    console.log(`[relay-service] ✓ 隐私群消息已发 group=${groupId.slice(0, 8)} seq=${send.seq}`)
    refreshGroupSubs()
    return { seq: send.seq, deviceHex: bytesToHex(send.gk.sign.publicKey) }
  }

  /** Where members are known by their keys, the start of one stands for the device. */
  function anchorOf(groupId: string, targetId: string): MessageId | undefined {
    const anchor = anchorFromLocalId(targetId)
    if (!anchor) return
    const senderDeviceId = hexToBytes(anchor.deviceHex.slice(0, DEVICE_DIGITS))
    return { senderDeviceId, senderSeq: anchor.seq, groupId: addressOf(groupId) }
  }

  const reactionEnvelope = (
    anchorMsgId: MessageId,
    targetId: string,
    reactorDid: Uint8Array,
    emoji: string,
    op: 'add' | 'remove',
  ): Uint8Array =>
    encodeEnvelope({
      msgType: MSG_TYPE.REACTION,
      anchorMsgId,
      reaction: {
        targetMsgId: utf8(targetId),
        reactorDid,
        emoji,
        op: op === 'remove' ? REACTION_OP.REMOVE : REACTION_OP.ADD,
        hlc: { physicalTime: serverTimeNow(), logicalCounter: 0 },
      },
    })

  const editEnvelope = (
    anchorMsgId: MessageId,
    bodyInline: string,
    preview?: LinkPreview,
  ): Uint8Array => {
    const linkPreview = preview && toEnvPreview(preview)
    return encodeEnvelope({ msgType: MSG_TYPE.EDIT, anchorMsgId, bodyInline, linkPreview })
  }

  /** Only normal groups have notices for all: in others, they would name the account. */
  async function canBroadcast({ self }: Running, groupId: string): Promise<boolean> {
    return (await groupKindOf(ports, self.did, groupId)) === 'normal'
  }

  return {
    sendGroup,
    sendPrivacyGroup,
    placeOf,

    async sendGroupReactionWire(
      groupId: string,
      targetId: string,
      emoji: string,
      op: 'add' | 'remove',
    ): Promise<void> {
      const now = connected()
      const anchor = anchorOf(groupId, targetId)
      if (!anchor) return
      const envelope = reactionEnvelope(anchor, targetId, did16(now.self.did), emoji, op)
      await wire.publishGroupReaction(await normalSend(now, groupId, CHANGE), envelope, anchor)
      refreshGroupSubs()
    },

    async sendGroupEditWire(
      groupId: string,
      targetId: string,
      newText: string,
      anchorHlc?: HlcValue,
      preview?: LinkPreview,
    ): Promise<void> {
      const now = connected()
      const anchor = anchorOf(groupId, targetId)
      if (!anchor) return
      const envelope = editEnvelope(anchor, newText, preview)
      const send = await normalSend(now, groupId, CHANGE)
      await wire.publishGroupEdit(send, envelope, anchor, anchorHlc)
      refreshGroupSubs()
    },

    async sendPrivacyGroupReactionWire(
      groupId: string,
      targetId: string,
      emoji: string,
      op: 'add' | 'remove',
    ): Promise<void> {
      const now = connected()
      const anchor = anchorOf(groupId, targetId)
      if (!anchor) return
      const envelope = reactionEnvelope(anchor, targetId, new Uint8Array(), emoji, op)
      const { send, key } = await privacySend(now, groupId, '回应', CHANGE)
      await wire.publishPrivacyGroupReaction(send, key, envelope, anchor)
      refreshGroupSubs()
    },

    async sendPrivacyGroupEditWire(
      groupId: string,
      targetId: string,
      newText: string,
      preview?: LinkPreview,
    ): Promise<void> {
      const now = connected()
      const anchor = anchorOf(groupId, targetId)
      if (!anchor) return
      const envelope = editEnvelope(anchor, newText, preview)
      const { send, key } = await privacySend(now, groupId, '编辑', CHANGE)
      await wire.publishPrivacyGroupEdit(send, key, envelope, anchor)
      refreshGroupSubs()
    },

    /** A notice to all members, which stands here at once. Never fails: then only this device has it. */
    async broadcastGroupSystem(groupId: string, text: string): Promise<void> {
      // Its place is where the others have it, or their answers could stand above it.
      let clock: HlcValue = { l: serverTimeNow(), c: 0 }
      let sent: Pick<MessageOrder, 'dev' | 'seq'> | undefined
      try {
        const now = started()
        if (await canBroadcast(now, groupId)) {
          const options: TextSendOptions = {
            noteClock(hlc) {
              clock = hlc
            },
            async rememberSeq(seq) {
              sent = { dev: now.self.deviceId, seq }
            },
          }
          const send = await noticeSend(now, groupId, options)
          await publishInGroup(now, send, frameGroupSystem(text), options)
        }
      } catch (error) {
        console.warn('[relay-service] 群系统消息广播失败(仅本机显示):', messageOf(error))
      }
      if (!sent || !timeline.conversationIdForGroup(groupId)) {
        return timeline.appendLocalGroupSystemMessage(groupId, text)
      }
      // Also after a failure: the group may have it all the same, and it comes back under this id.
      const { dev, seq } = sent
      const order = { ...clock, dev, seq }
      const ts = serverTimeNow()
      const notice = { id: `${dev}:${seq}`, text, ts, order, system: true } as const
      timeline.appendIncomingGroupMessage(groupId, notice)
    },

    /** Never fails. */
    async broadcastGroupMeetingRecord(groupId: string, meeting: MeetingRecord): Promise<void> {
      try {
        if (!(await canBroadcast(started(), groupId))) return
        const { seq, deviceHex: dev } = await sendGroup(groupId, frameMeetingRecord(meeting))
        const ts = serverTimeNow()
        const order = { l: ts, c: 0, dev, seq }
        const text = meetingText(meetings, meeting)
        timeline.appendIncomingGroupMessage(groupId, {
          id: `${dev}:${seq}`,
          text,
          ts,
          order,
          meeting,
        })
      } catch (error) {
        console.warn('[relay-service] 群会议记录广播失败(忽略):', messageOf(error))
      }
    },

    async broadcastMeetingRekey(groupId: string, payload: Uint8Array): Promise<void> {
      const now = started(',无法广播会议 rekey')
      const send = await normalSend(now, groupId)
      await wire.publishGroupRekey(send, payload)
      console.log(
        `[relay-service] ✓ 会议 rekey 已广播 group=${groupId.slice(0, 8)} seq=${send.seq}`,
      )
    },

    /** Never fails: the other devices look at their next start. */
    async sendMyGroupsSyncNotice(): Promise<void> {
      const self = engine.session()
      if (!self) return
      try {
        await engine.sendAccountSyncNotice(self.did, ACCOUNT_SYNC_SCOPE_MY_GROUPS)
        console.log('[relay-service] ✓ 已通知本账号其它设备:群索引有变')
      } catch (error) {
        const what = '群索引变更通知发送失败(其它设备下次冷启动对账):'
        console.warn(`[relay-service] ${what}`, messageOf(error))
      }
    },
  }
}
