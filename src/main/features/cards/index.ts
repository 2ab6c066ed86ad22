/** People and groups that messages bring, and how their cards are sent and saved. */
export { type CardShare, type CardSharePorts, createCardShare } from './card-share.ts'
export { isGroupId } from './chat-card-projection.ts'
export { contactBody } from './contact-body.ts'
export { inviteBody } from './invite-body.ts'
export { saveQrPng } from './save-qr.ts'
