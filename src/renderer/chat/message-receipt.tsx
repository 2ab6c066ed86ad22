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

/** How far an own message has come. */
export const MessageReceipt = ({ status }: { status: keyof typeof ICONS }) => (
  <Picture {...shellAsset(ICONS[status])} alt={chatText[status]} />
)
