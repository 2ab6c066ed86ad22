import type { BodyChange } from './http/bodies.ts'
import { groupAddress } from './lib/addresses.ts'
import { fromHex, hex } from './lib/bytes.ts'
import type { Json } from './lib/json.ts'

/** `cut` and `silent` strike before anything has changed, `cut-after-applying` once it has. */
type Mishap = 'cut' | 'cut-after-applying' | 'silent' | { readonly delay: number }

export type RequestAction =
  | Mishap
  /** The answer begins, and its body never ends. */
  | 'stall'
  | { readonly status?: number; readonly code: string }
  | { readonly body: string; readonly status?: number }
  | { readonly reply: (reply: Json) => Json }
  /** Of an answer, or of an object on its way to the store or back. */
  | { readonly bytes: BodyChange }
  /** Something else happens first: another device writes, the request asks for smaller pages. */
  | { readonly before: (body: Json) => void }

export type PushAction =
  | Mishap
  /** Lets a push through whatever the receiver's privacy record says. */
  | 'admit'
  | { readonly code: string }
  | { readonly before: () => void }

/** `behind` holds a message back until the next one for the same topic has passed it. */
export type DeliveryAction = 'drop' | 'double' | 'behind' | { readonly delay: number }

interface Limits {
  /** The DID that the request speaks for, that sends the push or that gets the delivery. */
  readonly account?: string
  /** How often the fault strikes; without it, until it is lifted. */
  readonly times?: number
  /** By chance, it strikes once in so many. */
  readonly oneIn?: number
}

type RequestPlace = Limits & { readonly path: string }

/** The messages of a privacy group name no account. */
interface GroupLimits extends Limits {
  /** The id of the group that gets the message. */
  readonly group?: string
}

type PushPlace = GroupLimits & { readonly push: true }
/** With an `account` too, it is what this member alone gets of the group, which can only be lost. */
type DeliveryPlace = GroupLimits & { readonly deliver: true }

export interface Fault {
  readonly hits: number
  lift(): void
}

export type Faults = ReturnType<typeof createFaults>

/** The path of all requests. */
const ANY = '*'

interface Switch extends Pick<Limits, 'account' | 'oneIn'> {
  readonly place: string
  /** Under which the group's messages are kept, in hex. */
  readonly address?: string
  left: number
  hits: number
}

function createSwitches<Action>() {
  const switches = new Map<Switch, Action>()

  return {
    add(
      place: string,
      { account, group, oneIn, times = Number.POSITIVE_INFINITY }: GroupLimits,
      action: Action,
    ): Fault {
      const address = group && hex(groupAddress(fromHex(group)))
      const entry: Switch = { place, account, address, oneIn, left: times, hits: 0 }
      switches.set(entry, action)
      return {
        get hits() {
          return entry.hits
        },
        lift: () => void switches.delete(entry),
      }
    },

    strike(
      place: string,
      account?: () => string | undefined,
      address?: () => string | undefined,
    ): Action | undefined {
      for (const [entry, action] of switches) {
        if (![place, ANY].includes(entry.place) || entry.left === 0) continue
        if (entry.account !== undefined && entry.account !== account?.()) continue
        if (entry.address !== undefined && entry.address !== address?.()) continue
        if (entry.oneIn !== undefined && Math.random() * entry.oneIn >= 1) continue
        entry.left--
        entry.hits++
        return action
      }
    },
  }
}

/** What shall go wrong, where and how often. The oldest switch that fits strikes. */
export function createFaults() {
  const requests = createSwitches<RequestAction>()
  const pushes = createSwitches<PushAction>()
  const deliveries = createSwitches<DeliveryAction>()

  function on(place: RequestPlace, action: RequestAction): Fault
  function on(place: PushPlace, action: PushAction): Fault
  function on(place: DeliveryPlace, action: DeliveryAction): Fault
  function on(place: RequestPlace | PushPlace | DeliveryPlace, action: unknown): Fault {
    if ('deliver' in place) {
      const isOfMember = place.group !== undefined && place.account !== undefined
      return deliveries.add(isOfMember ? 'member' : 'deliver', place, action as DeliveryAction)
    }
    if ('push' in place) return pushes.add('push', place, action as PushAction)
    return requests.add(place.path, place, action as RequestAction)
  }

  return {
    on,
    onRequest: requests.strike,
    onPush: (account: () => string | undefined, address: () => string | undefined) =>
      pushes.strike('push', account, address),
    onDelivery: (account: () => string | undefined, address: () => string | undefined) =>
      deliveries.strike('deliver', account, address),
    /** Whether one member misses a group's message. */
    isMissed: (account: string, address: string | undefined): boolean =>
      deliveries.strike(
        'member',
        () => account,
        () => address,
      ) === 'drop',
  }
}
