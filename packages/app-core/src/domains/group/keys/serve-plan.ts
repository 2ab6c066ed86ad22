import { chainPosition, firstReadableEpoch, type Membership, stepChain } from '../key-chain.ts'
import type { GroupKey, GroupKind } from '../membership.ts'

export interface ServeRequest {
  readonly kind: GroupKind
  readonly groupId: string
  readonly held: readonly GroupKey[]
  readonly requester: Membership & { readonly sameAccount: boolean }
  /** Undefined where nobody knows. Only what is known as one is stepped over. */
  isJoinEpoch(epoch: number): boolean | undefined
  /** The one key that is asked for. */
  readonly onlyEpoch?: number
}

export interface ServePlan {
  readonly give: readonly GroupKey[]
  /** Computed just now: to be stored before anything is sent. */
  readonly derived: readonly GroupKey[]
}

type PositionOf = (key: GroupKey) => number

/** In a normal group, a member needs the newest key and the one that they came in with. */
export function narrow(
  entitled: readonly GroupKey[],
  { kind, onlyEpoch, requester }: ServeRequest,
  positionOf: PositionOf,
): readonly GroupKey[] {
  if (kind === 'privacy') return entitled
  if (onlyEpoch !== undefined) return entitled.filter(({ epoch }) => epoch === onlyEpoch)
  const newest = entitled.reduce<GroupKey | undefined>(
    (best, key) => (best && positionOf(best) >= positionOf(key) ? best : key),
    undefined,
  )
  return entitled.filter((key) => key === newest || positionOf(key) === requester.joinedEpoch)
}

/** The keys that a member may have of those that are held or can be derived. */
export function planServe(request: ServeRequest): ServePlan {
  const { kind, groupId, held, requester, isJoinEpoch } = request
  const positionOf: PositionOf = ({ epoch }) => chainPosition(kind, epoch)
  const only = (entitled: readonly GroupKey[]): ServePlan => ({
    give: narrow(entitled, request, positionOf),
    derived: [],
  })
  if (!requester.active) return { give: [], derived: [] }
  if (requester.sameAccount) return only(held)

  const from = firstReadableEpoch(requester)
  const target = requester.joinedEpoch
  const readable = held.filter((key) => positionOf(key) >= from)
  if (held.some((key) => positionOf(key) === target)) return only(readable)

  const [base] = held
    .filter((key) => positionOf(key) < target)
    .sort((a, b) => positionOf(b) - positionOf(a))
  if (!base) return only(readable)
  for (let epoch = positionOf(base) + 1; epoch <= target; epoch++) {
    if (isJoinEpoch(epoch) !== true) return only(readable)
  }
  const derived = stepChain(base.key, positionOf(base), target, groupId)
  const derivedReadable = derived.filter(({ epoch }) => epoch >= from)
  return { give: narrow([...readable, ...derivedReadable], request, positionOf), derived }
}
