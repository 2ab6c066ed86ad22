import { personName, settledWithin, shortDid } from '../../../lib/index.ts'
import type { Contact, PeerCard } from '../../conversation/index.ts'

/** The notice then goes out without the name. */
const LOOKUP_MS = 3_000

export interface MemberLabelPorts {
  getContact(did: string): Contact | undefined
  /** Gives an empty card where it fails. */
  resolvePeerCard(did: string): Promise<PeerCard>
}

/**
 * How notices to a whole group name somebody: as they call themselves. What the user calls them is
 * nobody else's business. Whoever is not known here is looked up, but not for long. Never fails.
 */
export const createMemberLabel =
  ({ getContact, resolvePeerCard }: MemberLabelPorts) =>
  async (did: string): Promise<string> => {
    const known = personName({ ...getContact(did), remark: undefined }, '')
    if (known) return known
    let card: PeerCard = {}
    const lookup = resolvePeerCard(did).then(
      (found) => {
        card = found
      },
      () => {},
    )
    await settledWithin(LOOKUP_MS, lookup)
    return personName(card, shortDid(did))
  }
