import type { Json } from './state.ts'

/** `cut` and `silent` strike before anything has changed, `cut-after-applying` once it has. */
type Mishap = 'cut' | 'cut-after-applying' | 'silent' | { readonly delay: number }

export type RequestAction =
  | Mishap
  /** The answer begins, and its body never ends. */
  | 'stall'
  | { readonly status?: number; readonly code: string }
  | { readonly body: string; readonly status?: number }
  | { readonly reply: (reply: Json) => Json }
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
}

type RequestPlace = Limits & { readonly path: string }
type PushPlace = Limits & { readonly push: true }
type DeliveryPlace = Limits & { readonly deliver: true }

export interface Fault {
  readonly hits: number
  lift(): void
}

export type Faults = ReturnType<typeof createFaults>

interface Switch {
  readonly place: string
  readonly account?: string
  left: number
  hits: number
}

function createSwitches<Action>() {
  const switches = new Map<Switch, Action>()

  return {
    add(
      place: string,
      { account, times = Number.POSITIVE_INFINITY }: Limits,
      action: Action,
    ): Fault {
      const entry: Switch = { place, account, left: times, hits: 0 }
      switches.set(entry, action)
      return {
        get hits() {
          return entry.hits
        },
        lift: () => void switches.delete(entry),
      }
    },

    strike(place: string, account?: () => string | undefined): Action | undefined {
      for (const [entry, action] of switches) {
        if (entry.place !== place || entry.left === 0) continue
        if (entry.account !== undefined && entry.account !== account?.()) continue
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
    if ('deliver' in place) return deliveries.add('deliver', place, action as DeliveryAction)
    if ('push' in place) return pushes.add('push', place, action as PushAction)
    return requests.add(place.path, place, action as RequestAction)
  }

  return {
    on,
    onRequest: requests.strike,
    onPush: (account: () => string | undefined) => pushes.strike('push', account),
    onDelivery: (account: () => string | undefined) => deliveries.strike('deliver', account),
  }
}
