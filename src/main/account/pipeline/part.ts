import type { AppCore, MessageCommands } from '@quorl/app-core/api'
import type { ChatMessage } from '@quorl/app-core/domains/message'
import type { OutboxMedia } from '@quorl/app-core/domains/message/chat/outbox'
import type {
  AccountGroups,
  CallPorts,
  HostPorts,
  RelayService,
} from '@quorl/app-core/domains/message/chat/runtime'
import type { DesktopDatabase } from '@quorl/persistence/database'
import type { WakuTransport } from '@quorl/platform-desktop/waku'
import type { ConversationData, SystemEvents } from '../data/index.ts'
import type { LoginServices } from '../devices/index.ts'
import type { PipelineLifecycle } from './pipeline-lifecycle.ts'
import type { TextMessages, TimelineAnswers } from './text-messages.ts'
import type { AccountTransferWork } from './transfer-work.ts'

/** What a part is given of its account. What windows ask of it, it installs into the data. */
export interface PartPorts {
  readonly core: AppCore
  readonly data: ConversationData
  readonly services: LoginServices
  readonly transport: WakuTransport
  readonly systemLifecycle: SystemEvents
  /** Whatever the part sends belongs to it, so that the account can be left. */
  readonly work: AccountTransferWork
  /** These come to be after the parts, and are there when the core starts. */
  texts(): TextMessages
  runtime(): RelayService
  lifecycle(): PipelineLifecycle
}

/**
 * What one capability gives to an account's messages. It answers what the engine, the timeline and
 * the outbox ask; whatever no part answers stands in `absent.ts`. The steps below are called in
 * their order, and those of all parts in the order of the list, but for `close`.
 */
export interface AccountPart {
  readonly engine?: Partial<HostPorts>
  readonly groups?: AccountGroups
  readonly calls?: CallPorts
  readonly timeline?: Partial<TimelineAnswers>
  readonly outbox?: OutboxMedia<DesktopDatabase, ChatMessage>
  /** Of `core.messages`, also in place of those for texts. */
  readonly commands?: Partial<MessageCommands>

  /** Learns what has to be known first, beside the other parts. Called again if the start fails. */
  load?(): Promise<unknown>
  /** Then, before any message is looked at. A failure keeps them all at the store. */
  admit?(): Promise<unknown>
  /** What the messages of a new connection wait for besides, if there is anything. */
  readmit?(): Promise<unknown> | undefined
  /** Messages pass, or the user is back: what may have been missed is fetched. Nobody waits. */
  catchUp?(): unknown
  /** Begins nothing more. The engine still runs, and so may a start. */
  stop?(): void
  /** The engine has stopped: waits for what is under way, and forgets. The first part is the last. */
  close?(): unknown
}
