import { type Checked, id, oneOf, record } from '../contract/rules.ts'
import { formSession } from '../contract/sessions.ts'
import { contactRequest } from './contact-request.ts'

const isScope = record({ session: formSession, conversationId: id })
const isCommand = record({ action: oneOf('dismiss') })

export type ContactBannerScope = Checked<typeof isScope>
export type ContactBannerCommand = Checked<typeof isCommand>
export const parseContactBannerRequest = contactRequest(isScope, isCommand)

/** Whether the peer of a chat is offered as a contact, and under which name. */
export interface StrangerBannerState {
  readonly visible: boolean
  readonly name: string
}
