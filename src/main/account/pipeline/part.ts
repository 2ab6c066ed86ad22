import type { AppCore, MessageCommands } from '@quorl/app-core/api'
import type {
  AccountGroups,
  CallPorts,
  RelayService,
} from '@quorl/app-core/domains/message/chat/runtime'
import type { WakuTransport } from '@quorl/platform-desktop/waku'
import type { AccountTransferWork } from '../attachments/index.ts'
import type { ConversationData, SystemEvents } from '../data/index.ts'
import type { LoginServices } from '../devices/index.ts'
import type { PartHostPorts } from './host-ports.ts'
import type { PartSteps, PipelineLifecycle } from './pipeline-lifecycle.ts'
import type { TextMessages, TimelineAnswers } from './text-messages.ts'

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
 * ask, and steps.
 */
export interface AccountPart extends PartSteps {
  readonly engine?: Partial<EngineAnswers>
  readonly timeline?: Partial<TimelineAnswers>
  /** Of `core.messages`, also in place of those for texts. */
  readonly commands?: Partial<MessageCommands>
}

/** What is bound for texts sends no files, so a part has to. */
export type AddedCommands = Partial<MessageCommands> &
  Pick<MessageCommands, 'sendAlbumMessage' | 'sendMediaMessage'>

export interface AccountParts {
  readonly parts: readonly AccountPart[]
  /** Everything that they are asked has an answer. */
  readonly engine: EngineAnswers
  readonly timeline: TimelineAnswers
  readonly commands: AddedCommands
}
