/** People and groups that messages bring. */
export { contactBody } from './contact-body.ts'
export { inviteBody } from './invite-body.ts'
export { inviteCardState } from './invite-card-state.ts'
