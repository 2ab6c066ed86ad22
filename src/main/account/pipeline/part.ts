import type { AppCore, MessageCommands } from '@quorl/app-core/api'
import type {
  AccountGroups,
  CallPorts,
  RelayService,
} from '@quorl/app-core/domains/message/chat/runtime'
import type { WakuTransport } from '@quorl/platform-desktop/waku'
import type { ConversationData, SystemEvents } from '../data/index.ts'
import type { LoginServices } from '../devices/index.ts'
import type { PartHostPorts } from './host-ports.ts'
import type { PipelineLifecycle } from './pipeline-lifecycle.ts'
import type { TextMessages, TimelineAnswers } from './text-messages.ts'
import type { AccountTransferWork } from './transfer-work.ts'

/** What the messages of an account are built on. */
export interface AccountPorts {
  readonly core: AppCore
  readonly data: ConversationData
  readonly services: LoginServices
  readonly transport: WakuTransport
  readonly systemLifecycle: SystemEvents
}

/** What a part is given of its account. What windows ask of it, it installs into the data. */
export interface PartPorts extends AccountPorts {
  /** Whatever the part sends belongs to it, so that the account can be left. */
  readonly work: AccountTransferWork
  /** These come to be after the parts, and are there when the core starts. */
  texts(): TextMessages
  runtime(): RelayService
  lifecycle(): PipelineLifecycle
}

export interface EngineAnswers extends PartHostPorts {
  readonly groups: AccountGroups
  readonly calls: CallPorts
}

/**
 * What one capability gives to an account's messages: answers to what the engine and the timeline
 * ask, and steps. Each step is taken in the order of the list, but for `close`.
 */
export interface AccountPart {
  readonly engine?: Partial<EngineAnswers>
  readonly timeline?: Partial<TimelineAnswers>
  /** Of `core.messages`, also in place of those for texts. */
  readonly commands?: Partial<MessageCommands>

  /** Learns what has to be known first, while the engine connects. Called again if a start fails. */
  load?(): Promise<unknown>
  /** Then, before any message is looked at. A failure keeps them all at the store. */
  admit?(): Promise<unknown>
  /** What the messages of a later connection wait for. A failure keeps them until the next one. */
  readmit?(): Promise<unknown>
  /** Messages pass, or the user is back: what may have been missed is fetched. Nobody waits. */
  catchUp?(): unknown
  /** Begins nothing more. The engine still runs, and so may a start. */
  stop?(): void
  /**
   * The engine has stopped: ends what is under way, and forgets. The first part is the last. Whoever
   * leaves the account waits for it.
   */
  close?(): unknown
}

export interface AccountParts {
  readonly parts: readonly AccountPart[]
  /** Everything that they are asked has an answer. */
  readonly engine: EngineAnswers
  readonly timeline: TimelineAnswers
  readonly commands: Partial<MessageCommands>
}
