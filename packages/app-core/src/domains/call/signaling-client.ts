/*
 * Turns call actions into encoded messages and incoming messages back into signals for onSignal.
 * Nearly all sending goes through one path that stamps the time, picks the message type and
 * retries when the network throttles; the final record of a call goes straight to the port.
 * Reading drops repeated invitations and turns expired ones into missed calls. Both directions
 * share the map of seen meetings, which must be reset when the account changes.
 */
import { CallResult, CallTerminal } from '@quorl/protocol-ts'
import { hexToBytes, messageOf, sleep } from '../../lib/index.ts'
import type { CallPorts, InboundCallSignal, SignalingPorts } from '../message/chat/runtime/index.ts'
import {
  CALL_MSG_TYPE,
  type CallKind,
  type CallMedia,
  type CallSignal,
  decodeCallSignal,
  encodeCallSignal,
  isAnyCallMessageType,
  isInviteExpired,
  messageTypeFor,
} from '../message/chat/wire/index.ts'

/**
 * Bounds the memory for repeats: after 64 newer meetings, an invitation heard again would pass as
 * new.
 */
export const SEEN_CALLS_CAPACITY = 64
export const DEFAULT_INVITE_TTL_MS = 60_000
/** After an attempt that the network refused for being one too many. */
const THROTTLE_BACKOFF_MS = [200, 500]

type InboundCall = Parameters<
  ReturnType<CallPorts['createSignalingModule']>['handleInboundSettled']
>[0]

export interface SignalingClientPorts extends SignalingPorts {
  serverTimeNow(): number
  isThrottled?(error: unknown): boolean
  /**
   * Told of each refusal, with attempts counted from 1; giveUp is true on the last, just before
   * the error is thrown.
   */
  onThrottled?(refusal: {
    readonly peerDid: string
    readonly messageType: number
    readonly attempt: number
    readonly giveUp: boolean
  }): void
}

/** What it holds besides its time. */
type Invitation = Omit<Partial<CallSignal>, 'ts' | 'terminal'> & Pick<CallSignal, 'meetingId'>

/**
 * Looks for these words anywhere in the message, in either case. A port that can tell its errors
 * apart supplies isThrottled instead.
 */
const saysThrottled = (error: unknown): boolean =>
  /rln|rate|limit|429|too many/i.test(messageOf(error))

export type SignalingClient = ReturnType<typeof createSignalingModule>

/** Sends and reads the signals of calls, which travel as messages between two. */
export function createSignalingModule(ports: SignalingClientPorts) {
  const { onSignal, serverTimeNow, isThrottled = saysThrottled, onThrottled } = ports
  /** Meetings by the time at which they were first heard of. */
  const seen = new Map<string, number>()

  function remember(meetingId: string, at: number): void {
    // Map keys come in order of insertion, so the first is the meeting that was added longest ago.
    // Room is made before adding, which keeps the size within the capacity.
    const [oldest] = seen.keys()
    if (seen.size >= SEEN_CALLS_CAPACITY) seen.delete(oldest)
    seen.set(meetingId, at)
  }

  async function sendBody(
    peerDid: string,
    messageType: number,
    body: Uint8Array,
    groupId?: Uint8Array,
  ): Promise<number> {
    // The loop has no bound of its own: it ends by returning or throwing.
    for (let attempt = 0; ; attempt++) {
      try {
        return await ports.send(peerDid, body, messageType, groupId)
      } catch (error) {
        // Only throttling is worth a wait; any other failure goes to the caller after one attempt.
        if (!isThrottled(error)) {
          const peer = `${peerDid.slice(0, 16)}…`
          console.warn(`[signaling] 发送失败 type=${messageType} peer=${peer}:`, messageOf(error))
          throw error
        }
        // Attempt 0 waits 200 ms, attempt 1 waits 500, and attempt 2 finds no entry, so the third
        // refusal is final.
        const delay = THROTTLE_BACKOFF_MS.at(attempt)
        const giveUp = delay === undefined
        onThrottled?.({ peerDid, messageType, attempt: attempt + 1, giveUp })
        const next = giveUp ? ',放弃' : `,${delay}ms 后重试`
        console.warn(`[signaling] RLN 限频 type=${messageType} 第 ${attempt + 1} 次${next}`)
        if (giveUp) throw error
        await sleep(delay)
      }
    }
  }

  function send(
    peerDid: string,
    kind: CallKind,
    signal: Partial<CallSignal> & Pick<CallSignal, 'meetingId'>,
    { media, groupId }: { readonly media?: CallMedia; readonly groupId?: string } = {},
  ): Promise<number> {
    // The clock's time stands first so that a signal with its own ts overrides it, as invitations
    // and acceptances do.
    const body = encodeCallSignal({ ts: serverTimeNow(), ...signal })
    const type = messageTypeFor(kind, media) ?? 0
    return sendBody(peerDid, type, body, groupId ? hexToBytes(groupId) : undefined)
  }

  /** An invitation counts from the beginning of its window. */
  const startOf = ({ inviteWindow }: Invitation): number =>
    inviteWindow ? Number(inviteWindow.startedAtMs) : serverTimeNow()

  /** Damaged signals are consumed too: they would show as messages. */
  function decodeInbound(call: InboundCall): { consumed: boolean; signal?: InboundCallSignal } {
    const { messageType, plaintext, peerDid, fromSelf } = call
    // Not consumed means that the message is none of this module's business and may be handled as
    // an ordinary one.
    if (!isAnyCallMessageType(messageType)) return { consumed: false }
    if (!plaintext) {
      console.warn(`[signaling] 呼叫信令未解密(type=${messageType}),跳过`)
      return { consumed: true }
    }
    const decoded = decodeCallSignal(messageType, plaintext)
    if (!decoded) return { consumed: true }
    const { meetingId, ts, ttlMs } = decoded.signal
    // Read once, so that the note in seen and the check of expiry use the same moment.
    const now = serverTimeNow()
    if (decoded.type === 'call.invite') {
      // Only direct invitations are checked for repeats. Since invite notes its own meetings in
      // the same map, an invitation that was sent from here is not taken for a new call when it
      // comes back.
      if (seen.has(meetingId)) {
        console.warn(`[signaling] 重复 invite meeting=${meetingId.slice(0, 8)}…,已忽略`)
        return { consumed: true }
      }
      // Noted before the check of expiry, so a late invitation that arrives twice yields one
      // missed call, not two.
      remember(meetingId, now)
    }
    const signal = { ...decoded, peerDid, fromSelf }
    // Signals without a medium do not expire. An invitation of time 1,000 with a limit of 60,000
    // rings up to 61,000 and is missed from 61,001 on.
    if (!decoded.mediaType || !isInviteExpired(decoded.signal, now)) {
      return { consumed: true, signal }
    }
    console.warn(`[signaling] invite 已过期(ts=${ts} ttl=${ttlMs}),转未接`)
    // Only the type changes; meeting, medium and sender remain for whoever records the missed
    // call.
    return { consumed: true, signal: { ...signal, type: 'call.missed' } }
  }

  return {
    decodeInbound,
    // True for invitations sent as well as received, as long as they have not been pushed out by
    // newer ones.
    hasSeen: (meetingId: string): boolean => seen.has(meetingId),
    /** Another account's first call is no repetition. */
    reset: (): void => seen.clear(),

    invite(peerDid: string, media: CallMedia, invitation: Invitation): Promise<number> {
      const ts = startOf(invitation)
      // Noted before sending, since the invitation could come back before send completes. It stays
      // noted if sending fails.
      remember(invitation.meetingId, ts)
      const defaults = { generation: 0, ttlMs: DEFAULT_INVITE_TTL_MS }
      // The invitation may override the defaults, but ts stands last, so the time sent is the one
      // that was noted.
      return send(peerDid, 'call.invite', { ...defaults, ...invitation, ts }, { media })
    },

    ringing: (peerDid: string, meetingId: string) => send(peerDid, 'call.ringing', { meetingId }),

    // The caller may pass the time of the answer, so that the same moment can be used elsewhere.
    accept: (peerDid: string, meetingId: string, deviceId: Uint8Array, ts = serverTimeNow()) =>
      send(peerDid, 'call.accept', { meetingId, ts, deviceId }),

    reject: (peerDid: string, meetingId: string, reason: string) =>
      send(peerDid, 'call.reject', { meetingId, reason }),

    busy: (peerDid: string, meetingId: string) =>
      send(peerDid, 'call.busy', { meetingId, reason: 'busy' }),

    cancel: (peerDid: string, meetingId: string, reason: string) =>
      send(peerDid, 'call.cancel', { meetingId, reason }),

    hangup: (peerDid: string, meetingId: string, durationMs: number) =>
      send(peerDid, 'call.hangup', { meetingId, durationMs }),

    missed: (peerDid: string, meetingId: string) => send(peerDid, 'call.missed', { meetingId }),

    /** How the call ended, for all devices of both sides. It is sent once. */
    terminal(peerDid: string, terminal: CallTerminal): Promise<number> {
      // The message type tells missed calls from other endings; the exact result is inside the
      // encoded record.
      const isMissed = terminal.result === CallResult.CALL_RESULT_MISSED
      const type = isMissed ? CALL_MSG_TYPE.MISSED : CALL_MSG_TYPE.HANGUP
      return ports.send(peerDid, CallTerminal.encode(terminal).finish(), type)
    },

    /** For somebody who is not in the group whose meeting it is, and knows nothing of it. */
    groupInviteDirect: (peerDid: string, media: CallMedia, invitation: Invitation) =>
      send(
        peerDid,
        'call.group_invite',
        { ...invitation, ts: startOf(invitation) },
        { media, groupId: invitation.groupId },
      ),

    /** For those who are in the meeting; others get an invitation. */
    groupRekey: (peerDid: string, meetingId: string, mms: Uint8Array, generation: number) =>
      send(peerDid, 'call.group_rekey', { meetingId, mms, generation }),

    /** Fetches what an invitation will need. */
    warmInvite(peerDid: string, options?: { readonly includeSelf?: boolean }): void {
      // Warming up only prepares, so its failure is logged and does not stop the call.
      try {
        ports.warmInviteTargets(peerDid, options)
      } catch (error) {
        console.warn('[signaling] invite warm-up failed:', messageOf(error))
      }
    },

    /** Tells at once whether it was a signal. */
    handleInbound(call: InboundCall): boolean {
      const { consumed, signal } = decodeInbound(call)
      if (signal) {
        // The caller already has its reply by the time this fails, so the failure can only be
        // logged.
        onSignal(signal, call.context).catch((error) =>
          console.warn('[signaling] 异步消费者失败:', messageOf(error)),
        )
      }
      return consumed
    },

    /** Tells it once the signal is in safe hands. */
    async handleInboundSettled(call: InboundCall): Promise<boolean> {
      const { consumed, signal } = decodeInbound(call)
      // If the consumer fails, this rejects as well, and the caller is not told that the signal
      // was consumed.
      if (signal) await onSignal(signal, call.context)
      return consumed
    },
  }
}
