import type { DeviceSessionManager } from '../../../identity/device/index.ts'
import type { DiagnosticLevel, MessagePorts } from '../dependencies.ts'
import type { ReceiptLedger } from '../receipts/index.ts'
import type { DispatcherPorts, IngressPorts, JournalPorts } from '../receive/index.ts'
import type { SenderSlots } from './senders.ts'

/** The account's conversations, as they are shown and stored. */
export interface TimelinePorts
  extends Pick<
      DispatcherPorts,
      | 'appendIncomingMessage'
      | 'appendSyncedSent'
      | 'wasDeleted'
      | 'lacksMessage'
      | 'applyIncomingReaction'
      | 'applyIncomingEditByPeer'
      | 'markSentRead'
      | 'markSentDelivered'
    >,
    Pick<
      JournalPorts,
      | 'openJournal'
      | 'isPersistReady'
      | 'flushWrites'
      | 'appendUndecryptable'
      | 'beginMergeBatch'
      | 'endMergeBatch'
    > {
  conversationDids(): readonly string[]
  hasPrivacyHistory(): boolean
  /** Shown until the account has caught up for the first time. */
  setSyncing(isSyncing: boolean): void
  getSyncedOnce(): boolean
  markSyncedOnce(): void
}

/** Whom the account knows, and whose messages it takes. */
export interface ContactPorts
  extends Pick<IngressPorts, 'allowsIncomingMsg' | 'confirmStranger'>,
    Pick<
      DispatcherPorts,
      | 'refreshBlocksFromStore'
      | 'refreshAfterContactChange'
      | 'refreshAccountConvPrefs'
      | 'refreshAfterPrivacyChange'
    > {
  /** Some may have a conversation that this device has not seen yet. */
  contactDids(): readonly string[]
  /** Whom the account has neither among its contacts nor written to. */
  isStranger(did: string): Promise<boolean>
}

/** This installation as a device of the account. */
export interface DevicePorts
  extends Pick<
    DeviceSessionManager,
    | 'loadDeviceSession'
    | 'retryPendingPublish'
    | 'replaceOpksOnce'
    | 'topUpOpksIfNeeded'
    | 'replenishOpks'
  > {
  /** Looks whether the account still has it. */
  requestDeviceCheck(reason: string): void
}

export interface StatusPorts {
  prewarmRelaySeed(): void
  prewarmRelays(): void
  noteNetStep(step: 'waku', result: 'ok' | 'fail'): void
  markColdStart(step: 'waku' | 'sync'): void
  pushLog: MessagePorts['diag']
  pushCallNoise(
    kind: string,
    level: DiagnosticLevel,
    message: string,
    detail?: Readonly<Record<string, unknown>>,
  ): void
  traceReceive(event: string, payload: Uint8Array): void
  /** Stands for a value in the log. */
  callTag(value: string): string
}

/** All that the engine needs of the program around it, for one account. */
export interface HostPorts
  extends TimelinePorts,
    ContactPorts,
    DevicePorts,
    ReceiptLedger,
    SenderSlots,
    StatusPorts {}
