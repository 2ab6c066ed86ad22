/*
 * Turns a published payload into the deliveries that follow from it. Topics outside `/im/1/` pass
 * unread and unkept. Any other payload is decoded, checked, stamped with the time and kept in a
 * log of the shared state, then sent to a group's topic or to the inboxes of both people. Every
 * check comes before the log is touched, so a refused message leaves no trace there.
 */
import { inboxTopic, sessionAddress } from '../lib/addresses.ts'
import { didText, hex } from '../lib/bytes.ts'
import { encode } from '../lib/protobuf.ts'
import { badRequest } from '../lib/refusal.ts'
import type { State } from '../state.ts'
import { admit } from './admission.ts'
import { append, createLog, hasPlace } from './message-log.ts'
import { decodeRelayMessage, RELAY_MESSAGE, type RelayMessage } from './relay-message.ts'

export interface Delivery {
  readonly contentTopic: string
  readonly payload: Uint8Array
}

interface IntakeOptions {
  readonly state: State
  readonly now: () => number
}

const DID_LENGTH = 16
const ADDRESS_LENGTH = 32

function read(payload: Uint8Array): RelayMessage {
  try {
    return decodeRelayMessage(payload)
  } catch (error) {
    throw badRequest(`no relay message: ${error}`)
  }
}

/** Keeps what passes through the relays, and says where each message goes. */
export function createIntake({ state, now }: IntakeOptions) {
  function keep(address: Uint8Array, message: RelayMessage): void {
    const key = hex(address)
    const log = state.logs.get(key) ?? createLog()
    state.logs.set(key, log)
    append(log, message)
  }

  function takeDirect(message: RelayMessage, admitAll: boolean): Uint8Array[] {
    const { sender = new Uint8Array(), receiver = new Uint8Array(), messageType = 0 } = message
    if (sender.length !== DID_LENGTH || receiver.length !== DID_LENGTH) {
      throw badRequest('a message without sender or receiver')
    }
    const [from, to] = [didText(sender), didText(receiver)]
    const peer = state.accounts.get(to)
    // Notes to oneself skip the receiver's privacy settings, as does everything under `admitAll`.
    // A receiver without an account has no settings to ask, and the message is kept all the same.
    if (peer && from !== to && !admitAll) admit(peer, from, messageType)
    keep(sessionAddress(sender, receiver), message)
    // One address, or the same inbox would get the message twice. Nobody becomes a stranger to
    // themselves either.
    if (from === to) return [receiver]

    // Noted on both sides, where the account exists, and only after `admit`: a refused sender does
    // not show up among the receiver's strangers.
    peer?.strangers.add(from)
    state.accounts.get(from)?.strangers.add(to)
    // The sender's other devices read their copy on their own inbox topic.
    return [receiver, sender]
  }

  return {
    take(contentTopic: string, payload: Uint8Array, admitAll = false): Delivery[] {
      if (!contentTopic.startsWith('/im/1/')) return [{ contentTopic, payload }]

      const sent = read(payload)
      const { receiver = new Uint8Array() } = sent
      if (contentTopic !== inboxTopic(receiver)) {
        throw badRequest("the topic is not the receiver's")
      }
      if (!hasPlace(sent)) throw badRequest('clock, device or number out of range')
      // Of a field that occurs twice the last one counts, so nothing else has to be written anew.
      const marks = { serverTimestamp: BigInt(now()), messageStored: true }
      const stamped = Buffer.concat([payload, encode(RELAY_MESSAGE, marks)])
      // The log gets the same two values as the delivered bytes, over whatever the sender put in
      // those fields.
      const message = { ...sent, ...marks }

      // A group id decides how `receiver` is read: as a group's address of 32 bytes, otherwise as
      // a DID of 16.
      if (sent.messageId?.groupId?.length) {
        if (receiver.length !== ADDRESS_LENGTH) throw badRequest('no address of a group')
        keep(receiver, message)
        return [{ contentTopic, payload: stamped }]
      }
      return takeDirect(message, admitAll).map((address) => ({
        contentTopic: inboxTopic(address),
        payload: stamped,
      }))
    },
  }
}
