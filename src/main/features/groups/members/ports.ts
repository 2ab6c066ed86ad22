import type { AppCore } from '@quorl/app-core/api'
import type { GroupPickerContact } from '../../../../bridge/groups/index.ts'
import type { AccountData } from '../../../account/data/index.ts'
import type { OpenGroupInfo } from '../../../account/groups/index.ts'

export interface MembersAccount {
  readonly core: Pick<AppCore, 'appState' | 'messages'>
  readonly data: AccountData
  readonly openInfo: OpenGroupInfo
  /** All that could be in a group of the account. */
  contacts(): Promise<readonly GroupPickerContact[]>
}

export interface MembersForm {
  readonly conversationId: string
  /** Throws once the session or the form is over. */
  assertLive(): void
  /** Who wrote the messages of this author in the window's chat: a signing key, or "self". */
  fromSender(senderKey: string): string | undefined
}
