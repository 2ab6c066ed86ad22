/*
 * Shows a recommended contact: the lines for its DID and remark give the name, and a valid DID may
 * also give a picture.
 */
import { isValidDid } from '@quorl/app-core/lib'
import type { CreateMessageBody } from '../chat/index.ts'
import { excerpt } from '../chat/index.ts'
import { contactLines } from '../contacts/index.ts'

/** Somebody whom the sender recommends, under the name that the sender gave them. */
export const contactBody: CreateMessageBody =
  ({ data }) =>
  (_, { card }) => {
    if (!card) return
    const { did } = card
    const avatarOf = () => (isValidDid(did) ? data.display.peerAvatarUrl(did) : undefined)
    const name = excerpt(contactLines({ did, remark: card.name }).title)
    const avatarUrl = avatarOf()
    return {
      body: { kind: 'contact', did: excerpt(did), name, ...(avatarUrl && { avatarUrl }) },
      // Only the picture can make this body stale; the name is made from the card alone.
      isStale: () => avatarOf() !== avatarUrl,
    }
  }
