import { did16 } from '../../../gateways/index.ts'
import { hexToBytes } from '../../../lib/index.ts'
import { encodeGroupBundle, type Message, MSG_TYPE } from '../../../lib/proto/index.ts'
import { buildGroupReceiptBundle } from './bundle.ts'
import type { GroupSend } from './normal-transport.ts'
import { groupWireMessage, publishToGroup } from './wire-message.ts'

/**
 * Whoever has joined a normal group by a card says so with a receipt about nothing, for which they need
 * no key: whoever hears it asks the store before they write on. Others drop it.
 */
export function publishArrival({ transport, sender, groupId, ...place }: GroupSend): Promise<void> {
  const content = encodeGroupBundle(buildGroupReceiptBundle(sender, groupId, 0, place.seq))
  const device = hexToBytes(sender.deviceIdHex)
  const wire = { groupId, content, sender: did16(sender.did), device }
  const message = groupWireMessage(wire, place, { messageType: MSG_TYPE.DELIVERED })
  return publishToGroup(transport, groupId, message)
}

export const isArrival = ({ messageType }: Message): boolean => messageType === MSG_TYPE.DELIVERED
