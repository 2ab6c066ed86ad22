import { onHandle } from '../contract/handle-requests.ts'
import type { BridgeResult, CommandReceipt, DesktopSession, Query } from '../contract/records.ts'
import {
  boolean,
  type Checked,
  id,
  oneOf,
  parser,
  type Rule,
  record,
  text,
  variants,
} from '../contract/rules.ts'
import { formSession } from '../contract/sessions.ts'

const session = formSession
const query = text(0, 4096)

const requestOf = <I, C>(input: Rule<I>, command: Rule<C>) =>
  parser(variants('op', { open: { input }, ...onHandle(command) }), 'ERR_ARGUMENT')

const isListInput = record({ session })
const isListCommand = variants('action', {
  search: { query },
  'clear-search': {},
  'set-sort': { sort: oneOf('last-seen', 'name') },
  refresh: {},
})

const isBannerInput = record({ session, conversationId: id })
const isBannerCommand = record({ action: oneOf('dismiss') })

const isLookupCommand = variants('action', {
  submit: { query },
  'select-result': { resultId: id },
  retry: {},
  clear: {},
})

const isTarget = variants('kind', {
  contact: { contactId: id },
  'lookup-result': { resultId: id },
  conversation: { conversationId: id },
  'group-member': { conversationId: id, memberKey: id },
  'message-author': { conversationId: id, messageId: id },
})
const isProfileInput = record({ session, target: isTarget })
const isProfileCommand = variants('action', {
  refresh: {},
  'open-chat': {},
  'begin-add': {},
  'begin-edit-remark': {},
  'set-remark': { remark: text(0) },
  'submit-editor': {},
  'cancel-editor': {},
  'request-remove': {},
  'confirm-remove': {},
  'set-muted': { value: boolean },
  copy: { field: oneOf('did', 'username') },
})

export const parseContactListRequest = requestOf(isListInput, isListCommand)
export const parseContactBannerRequest = requestOf(isBannerInput, isBannerCommand)
export const parseContactLookupRequest = requestOf(isListInput, isLookupCommand)
export const parseContactProfileRequest = requestOf(isProfileInput, isProfileCommand)

export type ContactListCommand = Checked<typeof isListCommand>
export type ContactBannerCommand = Checked<typeof isBannerCommand>
export type ContactLookupCommand = Checked<typeof isLookupCommand>
export type ContactProfileCommand = Checked<typeof isProfileCommand>
export type ProfileTarget = Checked<typeof isTarget>

/** A view of contacts that the page has open. A window has one of each kind at a time. */
export interface ContactHandle<Command> extends Query<unknown> {
  execute(input: {
    readonly requestId: string
    readonly command: Command
  }): Promise<BridgeResult<CommandReceipt>>
  close(): void
}

type Open<Input, Command, Named = Input> = (
  input: Input,
) => Promise<BridgeResult<ContactHandle<Command> & Named>>

export interface ContactsClients {
  readonly list: Open<{ session: DesktopSession }, ContactListCommand>
  readonly lookup: Open<{ session: DesktopSession }, ContactLookupCommand>
  readonly profile: Open<{ session: DesktopSession; target: ProfileTarget }, ContactProfileCommand>
  readonly banner: Open<
    { session: DesktopSession; conversationId: string },
    ContactBannerCommand,
    { scope: { session: DesktopSession; conversationId: string } }
  >
}
