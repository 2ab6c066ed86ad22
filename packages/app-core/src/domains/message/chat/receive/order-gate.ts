import { bytesToHex } from '../../../../lib/index.ts'
import { drHeaderForDevice } from '../wire/index.ts'
import type { ChainLine } from './chain-line.ts'
import type { DecryptorDeps } from './decryptor-deps.ts'
import { wantsPlaceholder } from './journal-policy.ts'
import { conversationPeer, isFrom, type ParsedMessage } from './parsed-message.ts'
import { createSenderLines, SEQ_CHAIN, type SenderLines } from './sender-lines.ts'

/** Where a message stands among those of its device. */
export interface Place {
  readonly sender: SenderLines
  readonly chain: string
  readonly line: ChainLine
  readonly position: number
}

/** What another device of the account wrote to somebody. */
export const isSelfSyncContent = (message: ParsedMessage, self16: Uint8Array): boolean =>
  isFrom(message, self16) &&
  !isFrom({ sender: message.receiver }, self16) &&
  wantsPlaceholder(message.messageType)

export type OrderGate = ReturnType<typeof createOrderGate>

/** Where messages wait for those that were sealed before them. The program has one, for all accounts. */
export function createOrderGate() {
  /** By the own device too: accounts that share a contact have sessions of their own with it. */
  const senders = new Map<string, SenderLines>()

  const keyOf = ({ sessions }: DecryptorDeps, accountHex: string, deviceHex: string): string =>
    `${sessions.tag}|${accountHex}|${deviceHex}`.toLowerCase()

  function senderOf(deps: DecryptorDeps, { sender, deviceId }: ParsedMessage): SenderLines {
    const [accountHex, deviceHex] = [bytesToHex(sender), bytesToHex(deviceId)]
    const key = keyOf(deps, accountHex, deviceHex)
    const lines = senders.get(key) ?? createSenderLines(deps.sessions, accountHex, deviceHex)
    senders.set(key, lines)
    return lines
  }

  const waitingFor = ({ sessions }: DecryptorDeps): ParsedMessage[] =>
    [...senders]
      .filter(([key]) => key.startsWith(`${sessions.tag}|`))
      .flatMap(([, sender]) => sender.waiting())

  async function placeOf(deps: DecryptorDeps, message: ParsedMessage): Promise<Place> {
    const header = drHeaderForDevice(message.bundle, deps.selfDevKeys.deviceId)
    const chain = header ? header.dhPub.slice(0, 24) : SEQ_CHAIN
    const sender = senderOf(deps, message)
    const line = await sender.lineOf(chain)
    return { sender, chain, line, position: header ? header.n : message.seq }
  }

  return {
    placeOf,

    /** Messages opened after they had passed unopened. */
    async noteOpened(deps: DecryptorDeps, messages: readonly ParsedMessage[]): Promise<void> {
      const senders = new Set<SenderLines>()
      for (const message of messages) {
        const { sender, chain, line, position } = await placeOf(deps, message)
        line.leave(position)
        sender.noteOpened(chain, message.seq)
        senders.add(sender)
      }
      await Promise.all(Array.from(senders, (sender) => sender.save()))
    },

    /** The messages of a conversation that wait. */
    waitingIn: (deps: DecryptorDeps, peerDid: string): ParsedMessage[] =>
      waitingFor(deps).filter((message) => conversationPeer(message, deps.self16) === peerDid),

    hasBufferedSelfSync: (deps: DecryptorDeps): boolean =>
      waitingFor(deps).some((message) => isSelfSyncContent(message, deps.self16)),

    /** What is stored of the device counts again: messages that were not kept will come again. */
    resetInboundGateKey(deps: DecryptorDeps, accountHex: string, deviceHex: string): void {
      senders.delete(keyOf(deps, accountHex, deviceHex))
    },
  }
}
