import { AppCoreError, messageOf } from '../../../lib/index.ts'
import type { Kv, SecretStore } from '../../../storage/index.ts'
import type { DeviceSessionManager } from '../../identity/device/index.ts'

/** A received message that waits: opened, to be shown; otherwise to be opened. */
export interface JournalEntry {
  /** The sending device in hex, a colon and the message's number. */
  readonly id: string
  /** Whose conversation it belongs to; empty where nobody knows. */
  readonly peerDid: string
  readonly senderHex: string
  readonly deviceHex: string
  readonly seq: number
  readonly messageType: number
  /** The whole message as it came. */
  readonly wire: Uint8Array
  readonly plaintext: Uint8Array | null
  /** Why it did not open. */
  readonly reason: string | null
  /**
   * The generation of the sending device's session when the message came; or -1, where it opened,
   * where later ones had opened before, or where it has been shown as missing. Of these the user may
   * have deleted what was shown.
   */
  readonly gen: number
}

export interface PendingInboundItem extends JournalEntry {
  readonly tries: number
  readonly firstSeen: number
  readonly lastTry: number | null
}

/** The journal in an account's database. A queue key names the peer that the work is for. */
export interface JournalStore {
  /** Which of these are on a timeline, other than as placeholders; with a peer, on that peer's. */
  existingMessageIds(ids: readonly string[], peerDid?: string): Promise<string[]>
  /** All or none. Answers the ids that messages of other accounts hold. */
  journalBatch(entries: readonly JournalEntry[]): Promise<string[]>
  /** In the order of their numbers, like the next one. */
  listByPeer(peerDid: string): Promise<PendingInboundItem[]>
  listByDevice(senderHex: string, deviceHex: string): Promise<PendingInboundItem[]>
  deleteMany(ids: readonly string[]): Promise<void>
  notePendingFailure(id: string, reason: string, queueKey?: string): Promise<void>
  noteMergeFailure(id: string, queueKey?: string): Promise<void>
  /** They are shown as missing. */
  noteShown(ids: readonly string[]): Promise<void>
}

export type DiagnosticLevel = 'info' | 'warn' | 'error'

/** What the engine uses of the application around it. */
export interface MessagePorts {
  kv: Kv
  secure: SecretStore
  deviceSession: Pick<DeviceSessionManager, 'loadDeviceSession' | 'subscribeDeviceSessionSaved'>
  /** Lets the database work for one peer go first for a while. */
  boostPeer: (peerDid: string, ttlMs: number) => void
  diag: (
    stage: string,
    level: DiagnosticLevel,
    message: string,
    options?: { ctx?: Readonly<Record<string, unknown>> },
  ) => void
  /** Told of public keys only. */
  keyDiagnostic: (
    event: string,
    value: { deviceId: string; spkPub: string; opks: readonly string[] },
  ) => void
}

export type MessageDeps = ReturnType<typeof createMessageDeps>

/**
 * Filled in as the application comes to be, and read at each use. The program has one; what is
 * optional does nothing until it is there.
 */
export function createMessageDeps() {
  let ports: Partial<MessagePorts> = {}

  function need<Key extends keyof MessagePorts>(key: Key): MessagePorts[Key] {
    const port = ports[key]
    if (port !== undefined) return port
    throw new AppCoreError(
      'ERR_CORE_PORT_MISSING',
      `消息域依赖 ${key} 未装配;检查应用是否加载了 message-wiring(或测试里是否调用了 configureMessageDeps)`,
    )
  }

  const chatDiag: MessagePorts['diag'] = (stage, level, message, options) => {
    try {
      ports.diag?.(stage, level, message, options)
    } catch (error) {
      console.warn('[app-core] chatDiag 抛错,已忽略', stage, messageOf(error))
    }
  }

  return {
    /** Adds to what is there, or replaces it. */
    configureMessageDeps(more: Partial<MessagePorts>): void {
      ports = { ...ports, ...more }
    },
    need,
    chatKv: () => need('kv'),
    chatSecure: () => need('secure'),
    chatDeviceSession: () => need('deviceSession'),
    chatBoostPeer: (peerDid: string, ttlMs: number) => ports.boostPeer?.(peerDid, ttlMs),
    chatDiag,
    chatKeyDiagnostic: ((event, value) =>
      ports.keyDiagnostic?.(event, value)) satisfies MessagePorts['keyDiagnostic'],
  }
}
