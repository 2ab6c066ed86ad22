import { did16, type ServerClock } from '../../../../gateways/index.ts'
import {
  AppCoreError,
  bytesToHex,
  didKey,
  messageOf,
  publishTopic,
  sessionAddr,
} from '../../../../lib/index.ts'
import { MSG_TYPE } from '../../../../lib/proto/index.ts'
import type { DeviceSession } from '../../../identity/device/index.ts'
import type { MessageDeps } from '../dependencies.ts'
import { createSessionStore, type SessionLock, sendLockPriority } from '../session/index.ts'
import { isAnyCallMessageType } from '../wire/index.ts'
import type { ConversationClocks } from './conversation-clocks.ts'
import { encodeOutbound } from './outbound-message.ts'
import { assertWanted, type Outgoing, type PublishPort, type SendOptions } from './outgoing.ts'
import { type SealedContent, sealForTargets } from './sealing.ts'
import { findTargets, type Prekeys, readPrekeys, type TargetPorts } from './send-targets.ts'
import { type SendTracePorts, traceSend } from './send-trace.ts'
import { createSendTurns } from './send-turns.ts'
import { SentFailure } from './sent-failure.ts'
import type { Sequences } from './sequences.ts'

export interface PlaintextSenderPorts
  extends TargetPorts,
    SendTracePorts,
    Pick<MessageDeps, 'chatKv' | 'chatSecure' | 'chatKeyDiagnostic'>,
    Pick<ConversationClocks, 'advanceSendHlc'>,
    Pick<ServerClock, 'serverTimeNow'>,
    Sequences {
  withSessionLock: SessionLock
  /** Null while no account runs. */
  session(): DeviceSession | null
  /** The same object for as long as the runtime keeps it. */
  transport(): PublishPort | null
  /** Whether the account that runs now is still that of this device. */
  sameAccount(session: DeviceSession): boolean
  /** Looks whether the account still has this device. */
  requestDeviceCheck(reason: string): void
  /** Lets each receipt be followed back to its message. */
  noteMessagePublish(
    event: string,
    peer: string,
    device: string,
    seq: number,
    messageType: number | undefined,
    startedAt: number,
  ): void
}

interface NumberedMessage extends SealedContent {
  readonly seq: number
  readonly payload: Uint8Array
}

/** What a send answers when there was nobody to send to. */
const NOT_SENT = -1

export type PlaintextSender = ReturnType<typeof createPlaintextSender>

/**
 * The one road of one-to-one messages. Each is sealed once, for all devices of the peer and all
 * others of the own account, and published in the order of the calls.
 */
export function createPlaintextSender(ports: PlaintextSenderPorts) {
  const inTurn = createSendTurns()

  /** Both rise in the order of the messages, because this runs under the session lock. */
  async function number(
    { self, peerDid, options }: Outgoing,
    { content, targets }: SealedContent,
  ): Promise<NumberedMessage> {
    const seq = options.reuseSeq ?? (await ports.nextSeq(self.deviceId))
    const address = bytesToHex(sessionAddr(did16(self.did), did16(peerDid)))
    const timestamp = ports.serverTimeNow()
    const hlc = await ports.advanceSendHlc(address, timestamp)
    options.noteClock?.(hlc)
    const payload = encodeOutbound(content, targets, {
      header: options,
      senderDid: self.did,
      receiverDid: peerDid,
      deviceId: self.deviceId,
      seq,
      hlc,
      timestamp,
    })
    return { content, targets, seq, payload }
  }

  /** Fails when another account has come in between, or another connection. */
  function checkCurrent({ self, transport }: Outgoing): void {
    if (ports.sameAccount(self) && ports.transport() === transport) return
    throw new Error('send account changed')
  }

  async function publish(outgoing: Outgoing, { seq, payload, targets }: NumberedMessage) {
    const { self, transport, peerDid, options, trace } = outgoing
    const startedAt = performance.now()
    function note(step: string, event = step): void {
      trace(step, { seq })
      const { messageType } = options
      ports.noteMessagePublish(event, peerDid, self.deviceId, seq, messageType, startedAt)
    }

    const inits = targets.filter(({ init }) => init).length
    console.log(`[relay-service] publishing seq=${seq} inits=${inits}/${targets.length}`)
    note('publish_start')
    try {
      await options.rememberSeq?.(seq)
      checkCurrent(outgoing)
      await transport.publish(publishTopic(peerDid), payload, { ephemeral: true })
    } catch (error) {
      console.warn(`[relay-service] ✗ publish 失败 seq=${seq}`, messageOf(error))
      note('publish_failed')
      if (ports.sameAccount(self)) ports.requestDeviceCheck('send-failed')
      throw new SentFailure(error, seq)
    }
    note('publish_done', 'publish_ok')
    console.log(`[relay-service] ✓ published seq=${seq}`)
  }

  async function sendInTurn(
    awaitTurn: () => Promise<void>,
    peerDid: string,
    plaintext: Uint8Array,
    options: SendOptions,
  ): Promise<number> {
    const { messageType, forceInit, captureEnvelope } = options
    const self = ports.session()
    const transport = ports.transport()
    if (!self || !transport) throw new Error('relay-service 未启动')
    const isReceipt = messageType === MSG_TYPE.DELIVERED || messageType === MSG_TYPE.READ
    const urgent = messageType !== undefined && isAnyCallMessageType(messageType)
    const trace = traceSend(ports, peerDid, plaintext, options)
    const outgoing: Outgoing = {
      self,
      transport,
      sessions: createSessionStore(ports, self.ikPub),
      peerDid,
      plaintext,
      options,
      isToSelf: didKey(peerDid) === didKey(self.did),
      isReceipt,
      trace,
    }

    trace('start')
    const targets = await findTargets(ports, outgoing)
    if (targets.length === 0) {
      trace('skipped', { reason: 'no_devices' })
      return NOT_SENT
    }
    const prekeys: Prekeys =
      isReceipt && !forceInit ? new Map() : await readPrekeys(ports, outgoing, targets)
    if (!urgent) {
      trace('order_wait')
      await awaitTurn()
    }

    trace('lock_wait')
    const message = await ports.withSessionLock(
      async () => {
        trace('lock_acquired')
        checkCurrent(outgoing)
        assertWanted(options) // a number that is taken and never comes would hold up the next message
        // Sealing uses up keys, and a peer that misses too many of them can open nothing more.
        if (!captureEnvelope && transport.state !== 'connected') {
          throw new AppCoreError('ERR_WAKU_NOT_CONNECTED', 'nothing was sealed')
        }
        const sealed = await sealForTargets(ports, outgoing, targets, prekeys)
        if (!sealed) trace('skipped', { reason: 'no_sessions' })
        else if (captureEnvelope) captureEnvelope(sealed.content)
        else return number(outgoing, sealed)
      },
      { priority: sendLockPriority(messageType, { urgent, isReceipt }) },
    )
    if (!message) return NOT_SENT
    await publish(outgoing, message)
    return message.seq
  }

  return {
    /** Answers the message's number, or -1 where there was nobody to send to. */
    send: (peerDid: string, plaintext: Uint8Array, options: SendOptions = {}): Promise<number> =>
      inTurn(didKey(peerDid), (awaitTurn) => sendInTurn(awaitTurn, peerDid, plaintext, options)),
  }
}
