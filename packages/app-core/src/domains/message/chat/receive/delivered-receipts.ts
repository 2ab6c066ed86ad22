import { bytesToHex } from '../../../../lib/index.ts'
import { MSG_TYPE } from '../../../../lib/proto/index.ts'
import { bytesToDid, isAnyCallMessageType } from '../wire/index.ts'
import type { DecryptorDeps } from './decryptor-deps.ts'
import { isFrom, type ParsedMessage } from './parsed-message.ts'

/** All that this device of the peer sent, up to this number. */
export interface DeliveryTarget {
  readonly peerDid: string
  readonly deviceHex: string
  readonly seq: number
}

export interface DeliveredPorts {
  /** Whether the account takes messages from this peer. */
  allowsIncomingMsg(peerDid: string): boolean
  /** Sees to failures itself. */
  sendReceipt(
    peerDid: string,
    marks: readonly { readonly deviceHex: string; readonly seq: number }[],
    kind: 'delivered',
  ): Promise<unknown>
}

const { DELIVERED, READ, GROUP_READ, REACTION, EDIT, ACCOUNT_SYNC } = MSG_TYPE
const UNCONFIRMED: readonly number[] = [DELIVERED, READ, GROUP_READ, REACTION, EDIT, ACCOUNT_SYNC]

const keyOf = ({ peerDid, deviceHex }: DeliveryTarget): string => `${peerDid}|${deviceHex}`

export function selectDeliveredReceiptTargets(
  messages: readonly ParsedMessage[],
  self16: Uint8Array,
  allowsIncomingMsg: DeliveredPorts['allowsIncomingMsg'],
): DeliveryTarget[] {
  const targets = new Map<string, DeliveryTarget>()
  for (const message of messages) {
    const { messageType, sender, deviceId, seq } = message
    if (UNCONFIRMED.includes(messageType) || isAnyCallMessageType(messageType)) continue
    const target = { peerDid: bytesToDid(sender), deviceHex: bytesToHex(deviceId), seq }
    if (isFrom(message, self16) || !allowsIncomingMsg(target.peerDid)) continue
    const highest = targets.get(keyOf(target))?.seq ?? 0
    if (seq > highest) targets.set(keyOf(target), target)
  }
  return [...targets.values()]
}

/** Tells senders that their messages have arrived, whether or not they could be opened. */
export function createDeliveredReceipts({ allowsIncomingMsg, sendReceipt }: DeliveredPorts) {
  /**
   * By device, up to which number. That can be lower than what it was told before: it does not know
   * what became of a message that it sends again.
   */
  const owed = new Map<string, number>()
  /** One at a time for each device: the next one confirms all that came meanwhile. */
  const sending = new Set<string>()

  async function confirm(target: DeliveryTarget): Promise<void> {
    const { peerDid, deviceHex } = target
    const key = keyOf(target)
    if (sending.has(key)) return
    sending.add(key)
    for (let seq = owed.get(key); seq !== undefined; seq = owed.get(key)) {
      owed.delete(key)
      await sendReceipt(peerDid, [{ deviceHex, seq }], 'delivered')
    }
    sending.delete(key)
  }

  return {
    fireDelivered({ self16 }: DecryptorDeps, messages: readonly ParsedMessage[]): void {
      for (const target of selectDeliveredReceiptTargets(messages, self16, allowsIncomingMsg)) {
        const key = keyOf(target)
        owed.set(key, Math.max(owed.get(key) ?? 0, target.seq))
        void confirm(target)
      }
    },

    /** For when another account comes. */
    forget(): void {
      owed.clear()
      sending.clear()
    },
  }
}
