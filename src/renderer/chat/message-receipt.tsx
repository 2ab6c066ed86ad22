import { type ShellAssetName, shellAsset } from '@quorl/ui-shared/assets'
import type { MessageStatus } from '../../bridge/chat/index.ts'
import { Picture } from '../product-ui/index.ts'
import { chatText } from './chat-text.ts'

const ICONS = {
  sending: 'receiptSending',
  sent: 'receiptSent',
  delivered: 'receiptDelivered',
  read: 'receiptRead',
} satisfies Partial<Record<MessageStatus, ShellAssetName>>

export interface MessageReceiptProps {
  status: keyof typeof ICONS
  /** Cards have a smaller mark for what was read. */
  compactRead?: boolean
}

/** How far an own message has come. */
export const MessageReceipt = ({ status, compactRead = false }: MessageReceiptProps) => (
  <Picture
    {...shellAsset(compactRead && status === 'read' ? 'rowReceiptRead' : ICONS[status])}
    alt={chatText[status]}
  />
)
