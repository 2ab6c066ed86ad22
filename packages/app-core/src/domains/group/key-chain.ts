import { stepGroupKey } from '../../crypto/index.ts'
import { didKey } from '../../lib/index.ts'
import type { GroupKey, GroupKind, GroupMember } from './membership.ts'

/** A member who came in so brought the next key, which the others derive. */
export const JOIN_SOURCES: readonly string[] = ['owner-add', 'invite-v2', 'apply-v2']

/** Which keys a member may have, as the store tells it. */
export interface Membership {
  readonly active: boolean
  readonly joinedEpoch: number
  /** How the member came in, in the store's words. */
  readonly source?: string
}

export const isJoinSource = (source = ''): boolean => JOIN_SOURCES.includes(source)

/** The first members read from the beginning, whatever epoch their row names. */
export const firstReadableEpoch = ({
  source,
  joinedEpoch,
}: Pick<Membership, 'joinedEpoch' | 'source'>): number => (source === 'create' ? 0 : joinedEpoch)

/** A normal group begins at epoch 0, and its first change makes 1: both stand at the same place. */
export const chainPosition = (kind: GroupKind, epoch: number): number =>
  kind === 'normal' && epoch === 0 ? 1 : epoch

/**
 * Whether a key of a normal group is from before the account came back to it, by the roster that is
 * here. Everybody who was removed since has such a key: it opens messages, and seals none.
 */
export const isOfEarlierStay = (
  epoch: number,
  did: string,
  roster: readonly GroupMember[],
): boolean =>
  roster.some(
    ({ memberRef, joinedEpoch }) =>
      chainPosition('normal', epoch) < joinedEpoch && didKey(memberRef) === didKey(did),
  )

/** The keys behind `base` up to the target, each stepped from the one before. */
export function stepChain(
  base: Uint8Array,
  basePosition: number,
  target: number,
  groupId: string,
): GroupKey[] {
  const chain: GroupKey[] = []
  let key = base
  for (let epoch = basePosition + 1; epoch <= target; epoch++) {
    key = stepGroupKey(key, groupId, epoch)
    chain.push({ epoch, key })
  }
  return chain
}

/** What becomes of a message whose key is missing. One from before the member's time never opens. */
export const heldMessageDisposition = (
  epoch: number,
  kind: GroupKind,
  firstReadable: number | undefined,
): 'skip' | 'wait' =>
  firstReadable !== undefined && chainPosition(kind, epoch) < firstReadable ? 'skip' : 'wait'

const MAX_BASES = 4
const MAX_STEP_SPAN = 64

/**
 * Steps from the newest keys to an epoch that is beyond all of them. What comes out counts only if
 * its last key opens the message that asked for it, whose author must be proven by then.
 */
export function adoptByProof(
  held: readonly GroupKey[],
  target: number,
  kind: GroupKind,
  groupId: string,
  opens: (key: Uint8Array) => boolean,
): GroupKey[] | null {
  const bases = held
    .map(({ epoch, key }) => ({ position: chainPosition(kind, epoch), key }))
    .sort((a, b) => b.position - a.position)
  if (bases.length === 0 || bases[0].position >= target) return null

  for (const { position, key } of bases.slice(0, MAX_BASES)) {
    if (target - position > MAX_STEP_SPAN) return null
    const chain = stepChain(key, position, target, groupId)
    const last = chain.at(-1)
    if (last && opens(last.key)) return chain
  }
  return null
}
