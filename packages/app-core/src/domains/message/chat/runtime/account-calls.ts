import type { AccountGateway, ServerClock } from '../../../../gateways/index.ts'
import {
  bytesToHex,
  canonicalDid,
  didKey,
  hexToBytes,
  messageOf,
  sleep,
} from '../../../../lib/index.ts'
import type { DeviceSession } from '../../../identity/device/index.ts'
import type { MessageDeps } from '../dependencies.ts'
import type { PlaintextSender, PublishPort } from '../send/index.ts'
import { CALL_MSG_TYPE, type CallKind } from '../wire/index.ts'
import type { CallContext, CallEvent, CallPorts, InboundCallSignal } from './call-ports.ts'
import type { StatusPorts } from './host-ports.ts'

export interface AccountCallsPorts
  extends CallPorts,
    Pick<StatusPorts, 'pushLog' | 'callTag'>,
    Pick<MessageDeps, 'chatKv'>,
    Pick<AccountGateway, 'warmStoreDevices'>,
    Pick<ServerClock, 'serverTimeNow'> {
  /** Null while no account runs, like the next one. */
  session(): DeviceSession | null
  transport(): PublishPort | null
  sameAccount(session: DeviceSession): boolean
  sendPlaintext: PlaintextSender['send']
}

export type CallSignalHandler = (
  signal: InboundCallSignal & { readonly notificationRef: string },
) => unknown

/** They come this way from people who are not in the meeting's group. */
const OF_MEETINGS: readonly CallKind[] = ['call.group_invite', 'call.group_rekey']

/** Before each attempt to send an answer. */
const ANSWER_DELAYS_MS = [0, 500, 1_500]
const ANSWER_TTL_MS = 60_000

/** A reference begins with the field that holds the sending device, and its length. */
const deviceIn = (ref: string): string => (ref.startsWith('0a10') ? ref.slice(4, 16) : '-')

export type AccountCalls = ReturnType<typeof createAccountCalls>

/** Connects the host's calls and meetings with the messages of the account that runs. */
export function createAccountCalls(ports: AccountCallsPorts) {
  const { callEventIngress: ingress, session, serverTimeNow, callTag, pushLog } = ports
  let callSignalHandler: CallSignalHandler | null = null
  let meetingDirectHandler: CallSignalHandler | null = null

  const handlerOf = ({ signal }: CallEvent): CallSignalHandler | null =>
    OF_MEETINGS.includes(signal.type) ? meetingDirectHandler : callSignalHandler

  /** Fails while nobody takes the signal, which then stays in the journal. */
  async function onSignal(signal: InboundCallSignal, context?: CallContext): Promise<void> {
    if (!context) throw new Error('[call-ingress] decoded signal is missing transport context')
    const { ref, source, receivedAt } = context
    const about = { type: signal.type, src: source, ref: callTag(ref) }
    const result = await ingress.accept({ ...context, signal }).catch((error) => {
      const err = messageOf(error).slice(0, 160)
      pushLog('call', 'warn', 'ingress threw', { ctx: { ...about, err } })
      throw error
    })
    const from = {
      mid: callTag(signal.signal.meetingId),
      self: signal.fromSelf,
      dev: deviceIn(ref),
    }
    const ageMs = serverTimeNow() - receivedAt
    pushLog('call', 'info', 'ingress', { ctx: { ...about, ...from, result, ageMs } })
    if (result === 'buffered') throw new Error('[call-ingress] domain runtime is not bound yet')
  }

  const client = ports.createSignalingModule({
    onSignal,
    send: (peerDid, plaintext, messageType, meetingGroupId) =>
      ports.sendPlaintext(peerDid, plaintext, { messageType, meetingGroupId }),
    warmInviteTargets(peerDid, { includeSelf = true } = {}) {
      ports.warmStoreDevices(peerDid)
      const self = includeSelf && session()
      if (self && didKey(self.did) !== didKey(peerDid)) ports.warmStoreDevices(self.did)
    },
  })

  ingress.bind({
    accepts: (event) => handlerOf(event) !== null,
    consume(event) {
      const { signal, ref } = event
      const handle = handlerOf(event)
      if (!handle) throw new Error(`[call-ingress] handler disappeared for ${signal.type}`)
      return handle({ ...signal, notificationRef: ref })
    },
  })

  function handOverWaiting(): void {
    ingress.flush().catch((error) => console.warn('[call-ingress] flush failed', messageOf(error)))
  }

  async function answerConference(inviterDid: string, meetingId: string): Promise<number> {
    const self = session()
    if (!self) throw new Error('conference answer: no device session')
    const { deviceId } = self
    const ts = serverTimeNow()
    // This device has answered, whether or not anybody hears of it.
    ports.rememberMeetingAnswer({ meetingId, ts, deviceId })

    let failure: unknown
    for (const delay of ANSWER_DELAYS_MS) {
      if (delay > 0) await sleep(delay)
      if (!ports.sameAccount(self) || serverTimeNow() - ts > ANSWER_TTL_MS) {
        throw new Error('conference answer: account changed or answer expired')
      }
      try {
        return await client.accept(inviterDid, meetingId, hexToBytes(deviceId), ts)
      } catch (error) {
        failure = error
        const about = `meeting=${meetingId} retry-delay=${delay} error=${messageOf(error)}`
        console.warn(`[conference-answer] send failed ${about}`)
      }
    }
    throw failure
  }

  /** Sealed as a call signal, so that it waits for no text. Nothing is published. */
  async function seal(peerDid: string, plaintext: Uint8Array, onlyDeviceHex?: string) {
    let envelope: Uint8Array | undefined
    await ports.sendPlaintext(peerDid, plaintext, {
      messageType: CALL_MSG_TYPE.RINGING,
      onlyDeviceHex,
      captureEnvelope(content) {
        envelope = content
      },
    })
    return envelope
  }

  return {
    client,
    answerConference,
    callRefLinked: (ref: string): boolean => ports.callRefLink(ref) !== null,

    /** Null when nobody is signed in. */
    bind(self: DeviceSession | null): void {
      ports.bindCallRefLinkAccount(self?.did ?? null)
      ports.bindMeetingAnswers(self?.did ?? '', self?.deviceId ?? '')
    },

    async activate({ did, deviceId }: DeviceSession): Promise<void> {
      await ingress.activateAccount(canonicalDid(did))
      client.reset()
      ports.bindMeetingAnswers(did, deviceId)
      await ports.restoreMeetingAnswers(ports.chatKv())
      ports.bindMeetingAnswerSender(answerConference)
    },

    deactivate: (): void => ingress.deactivate(),

    setCallSignalHandler(handler: CallSignalHandler | null): void {
      callSignalHandler = handler
      if (handler) handOverWaiting()
    },

    setMeetingDirectHandler(handler: CallSignalHandler | null): void {
      meetingDirectHandler = handler
      if (handler) handOverWaiting()
    },

    /** For a meeting's own channel: for the one device where it has a session, else for all. */
    async prepareMeetingEnvelope(
      peerDid: string,
      plaintext: Uint8Array,
      toDevice?: Uint8Array,
    ): Promise<Uint8Array> {
      const pinned = toDevice?.length && (await seal(peerDid, plaintext, bytesToHex(toDevice)))
      const envelope = pinned || (await seal(peerDid, plaintext))
      if (!envelope) throw new Error('meeting envelope: no eligible devices')
      return envelope
    },

    /** Always ephemeral: a stored one would be played again to a device that comes online. */
    async publishMeetingCtrl(topic: string, payload: Uint8Array): Promise<void> {
      const transport = ports.transport()
      if (!transport) throw new Error('relay-service 未启动,无法发会控')
      await transport.publish(topic, payload, { ephemeral: true })
    },
  }
}
