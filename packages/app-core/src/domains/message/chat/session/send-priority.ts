import { MSG_TYPE } from '../../../../lib/proto/index.ts'

const { ACCOUNT_SYNC, GROUP_KEY_DIST, GROUP_KEY_REQ } = MSG_TYPE
const ORDER_FREE: readonly (number | undefined)[] = [ACCOUNT_SYNC, GROUP_KEY_DIST, GROUP_KEY_REQ]

/** Control messages that mean the same wherever they stand among the peer's messages. */
export const isOrderFreeControl = (messageType: number | undefined): boolean =>
  ORDER_FREE.includes(messageType)

/** How a message of this type waits for the session lock. Content is sent without a type. */
export function sendLockPriority(
  messageType: number | undefined,
  { urgent, isReceipt }: { urgent: boolean; isReceipt: boolean },
): 'high' | 'normal' {
  return urgent || !(isReceipt || isOrderFreeControl(messageType)) ? 'high' : 'normal'
}
