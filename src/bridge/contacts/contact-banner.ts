import { type Checked, id, oneOf, record } from '../contract/rules.ts'
import { isFormSession } from '../contract/sessions.ts'
import { parseContactRequest } from './contact-request.ts'

const isScope = record({ session: isFormSession, conversationId: id })
const isCommand = record({ action: oneOf('dismiss') })

export type ContactBannerScope = Checked<typeof isScope>
export type ContactBannerCommand = Checked<typeof isCommand>
export const parseContactBannerRequest = parseContactRequest(isScope, isCommand)

/** Whether the peer of a chat is offered as a contact, and under which name. */
export interface StrangerBannerState {
  readonly visible: boolean
  readonly name: string
}
