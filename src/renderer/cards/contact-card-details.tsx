/*
 * Shows the name and DID of the opened contact card in a dialog, and closes it by clearing the
 * chat's opened entry.
 */
import { MessageNoticeDialog, type OpenChat, t, useOpenedMessage } from '../chat/index.ts'

/** Who is on the contact card that was opened. */
export function ContactCardDetails({ chat }: { chat: OpenChat }) {
  // Undefined while no card is open, so the check below hides the dialog then and also narrows the
  // body to a contact.
  const body = useOpenedMessage(chat, 'contact-card')?.message.body
  if (body?.kind !== 'contact') return null
  return (
    <MessageNoticeDialog
      testId="contact-card-details"
      title={body.name}
      message={body.did}
      confirmLabel={t('关闭')}
      onConfirm={() => chat.opened.update({ 'contact-card': undefined })}
    />
  )
}
