import { shortDid } from '../../../lib/index.ts'
import { type Contact, displayContactName } from '../../conversation/index.ts'

/**
 * How notices to a whole group name somebody: as they call themselves. What the user calls them is
 * nobody else's business.
 */
export const createMemberLabel =
  (getContact: (did: string) => Contact | undefined) =>
  (did: string): string => {
    const contact = getContact(did)
    return contact ? displayContactName({ ...contact, remark: undefined }) : shortDid(did)
  }
