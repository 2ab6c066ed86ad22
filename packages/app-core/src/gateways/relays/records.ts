/*
 * Defines what a relay record is and converts between records, REST addresses and Waku addresses.
 * parseRecord is the way in for untrusted data, from the directory or the cache; parseRestUrl and
 * peerIdOf serve the configured addresses.
 */
import { asList, asRecord } from '../../lib/index.ts'
import { baseUrl, DEFAULT_PORT } from '../http/index.ts'

export interface RestEndpoint {
  readonly host: string
  readonly port: number
  readonly scheme: 'http' | 'https'
}

export interface RelayRecord {
  readonly peerId: string
  readonly wakuMultiaddrs: readonly string[]
  readonly rest: RestEndpoint
  readonly clusterId: number
  readonly shards: readonly number[]
  readonly region?: string
  readonly advertisedAt?: number
  readonly ttlSec?: number
  readonly sig?: string
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''
const isNumber = (value: unknown): value is number => typeof value === 'number'

/** Whatever the directory sends is unknown until it has passed here. */
export function parseRecord(raw: unknown): RelayRecord | undefined {
  const { peerId, wakuMultiaddrs, rest, clusterId, shards, ...optional } = asRecord(raw)
  const { host, port, scheme } = asRecord(rest)
  // Unusable addresses are dropped one by one; the record fails only when none is left.
  const addresses = asList(wakuMultiaddrs).filter(isText)
  if (!isText(peerId) || addresses.length === 0 || !isText(host)) return
  const { region, advertisedAt, ttlSec, sig } = optional
  // A clusterId that is not a number becomes NaN, which equals nothing, so a comparison with the
  // own cluster rejects the record. Optional fields of the wrong type are left out entirely.
  return {
    peerId,
    wakuMultiaddrs: addresses,
    rest: {
      host,
      port: isNumber(port) ? port : 443,
      scheme: scheme === 'http' ? 'http' : 'https',
    },
    clusterId: isNumber(clusterId) ? clusterId : Number.NaN,
    shards: asList(shards).filter(isNumber),
    ...(typeof region === 'string' && { region }),
    ...(isNumber(advertisedAt) && { advertisedAt }),
    ...(isNumber(ttlSec) && { ttlSec }),
    ...(typeof sig === 'string' && { sig }),
  }
}

export const restToUrl = ({ scheme, host, port }: RestEndpoint): string =>
  baseUrl(scheme, host, port)

/** The relay at such an address answers at its root, so a path is left out. */
export function parseRestUrl(url: string): RestEndpoint {
  const [, protocol, host, port] = /^(https?):\/\/([^:/]+)(?::(\d+))?/i.exec(url) ?? []
  // Text that does not match is taken whole as a host name, on https and port 443.
  if (!host) return { host: url, port: 443, scheme: 'https' }
  const scheme = protocol.toLowerCase() === 'http' ? 'http' : 'https'
  return { host, port: port ? Number(port) : DEFAULT_PORT[scheme], scheme }
}

/** The peer id at the end of a Waku address, or an empty text. */
export const peerIdOf = (multiaddr: string): string => /.*\/p2p\/(.*)$/.exec(multiaddr)?.[1] ?? ''
