import type { Json } from './state.ts'

/** `cut` and `silent` strike before anything has changed, `cut-after-applying` once it has. */
export type RequestAction =
  | 'cut'
  | 'cut-after-applying'
  | 'silent'
  /** The answer begins, and its body never ends. */
  | 'stall'
  /** Lets a push through whatever the receiver's privacy record says. */
  | 'admit'
  | { readonly delay: number }
  | { readonly status?: number; readonly code: string }
  | { readonly body: string; readonly status?: number }
  | { readonly reply: (reply: Json) => Json }
  /** Something else happens first: another device writes, the request asks for smaller pages. */
  | { readonly before: (body: Json) => void }

/** `behind` holds a message back until the next one for the same topic has passed it. */
export type DeliveryAction = 'drop' | 'double' | 'behind' | { readonly delay: number }

interface Limits {
  /** The DID that the request speaks for, that sends the push or that gets the delivery. */
  readonly account?: string
  /** How often the fault strikes; without it, until it is lifted. */
  readonly times?: number
}

export type RequestPlace = Limits & ({ readonly path: string } | { readonly push: true })
export type DeliveryPlace = Limits & { readonly deliver: true }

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
  const deliveries = createSwitches<DeliveryAction>()

  function on(place: RequestPlace, action: RequestAction): Fault
  function on(place: DeliveryPlace, action: DeliveryAction): Fault
  function on(place: RequestPlace | DeliveryPlace, action: RequestAction | DeliveryAction): Fault {
    if ('deliver' in place) return deliveries.add('deliver', place, action as DeliveryAction)
    return requests.add('push' in place ? 'push' : place.path, place, action as RequestAction)
  }

  return {
    on,
    onRequest: requests.strike,
    onDelivery: (account: () => string | undefined) => deliveries.strike('deliver', account),
  }
}
