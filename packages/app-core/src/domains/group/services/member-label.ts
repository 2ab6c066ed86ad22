import { personName, settledWithin, shortDid } from '../../../lib/index.ts'
import type { Contact, PeerCard } from '../../conversation/index.ts'

/** The notice then goes out without the name. */
const LOOKUP_MS = 3_000

export interface MemberLabelPorts {
  getContact(did: string): Contact | undefined
  /** Gives an empty card where it fails. */
  resolvePeerCard(did: string): Promise<PeerCard>
}

const NOBODY: PeerCard = {}

/** Looks somebody up who is not known here, but not for long. */
async function cardOf({ resolvePeerCard }: MemberLabelPorts, did: string): Promise<PeerCard> {
  const lookup = resolvePeerCard(did).catch(() => NOBODY)
  return (await settledWithin(LOOKUP_MS, lookup)) ? lookup : NOBODY
}

/** All names that an account has for somebody. Never fails. */
export const createMemberNames =
  (ports: MemberLabelPorts) =>
  async (did: string): Promise<readonly string[]> => {
    const contact = ports.getContact(did)
    const cards = [contact ?? NOBODY, await cardOf(ports, did)]
    const own = cards.flatMap(({ nickname, username }) => [nickname, username && `@${username}`])
    return [contact?.remark, ...own, shortDid(did)].flatMap((name) => name?.trim() || [])
  }

/**
 * How notices to a whole group name somebody: as they call themselves. What the user calls them is
 * nobody else's business. Whoever is not known here is looked up, but not for long. Never fails.
 */
export const createMemberLabel =
  (ports: MemberLabelPorts) =>
  async (did: string): Promise<string> => {
    const known = personName({ ...ports.getContact(did), remark: undefined }, '')
    return known || personName(await cardOf(ports, did), shortDid(did))
  }
