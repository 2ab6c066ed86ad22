import { groupAddress } from './lib/addresses.ts'
import { toBytes, valuesAt } from './lib/fields.ts'
import type { Json } from './lib/json.ts'
import { Refusal } from './lib/refusal.ts'
import type { WakuRelay } from './relay/waku-relay.ts'

/** Which of the network's nodes a listener speaks for. */
export interface Role {
  readonly kind: 'relay' | 'store'
  readonly index: number
}

export interface Endpoint {
  readonly scheme: 'http' | 'https'
  readonly host: string
  readonly port: number
}

export interface Relay {
  readonly waku: WakuRelay
  /** Where clients reach it. */
  readonly address: string
  readonly rest: Endpoint
  /** What the directory says of it, signed by the relay. */
  readonly record: Json
}

export const urlOf = ({ scheme, host, port }: Endpoint): string => `${scheme}://${host}:${port}`

/** All nodes know the same; what they divide among them is only who is asked for what. */
export interface Topology {
  readonly relays: Relay[]
  readonly stores: Endpoint[]
}

/** The first byte of an address decides which store answers for it. */
export const shardOf = (address: Uint8Array, { stores }: Topology): number =>
  (address[0] ?? 0) % stores.length

/** Refuses a request for accounts, groups or conversations that another store answers for. */
export function checkShard(body: Json, home: string, role: Role, topology: Topology): void {
  if (role.kind !== 'store' || topology.stores.length < 2) return
  for (const value of valuesAt(body, home)) {
    const id = toBytes(value, home)
    const address = home.endsWith('groupId') ? groupAddress(id) : id
    if (shardOf(address, topology) !== role.index) {
      throw new Refusal(421, 'ERR_WRONG_SHARD', `${home} belongs to another store`)
    }
  }
}
