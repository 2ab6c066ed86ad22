/*
 * Builds request addresses and sends JSON through the `exchange` it is given, so that a caller
 * gets either the parsed body or a `ServiceError`. GET and POST both go through one inner
 * `request`, which parses the answer and adds the elapsed time to a counter that the whole client
 * shares. They turn a refused answer into an error themselves, since they read its body
 * differently.
 */
import { asRecord, asText, coreTranslate, type JsonRecord, parseJson } from '../../lib/index.ts'
import type { Exchange } from './exchange.ts'
import { codeOfStatus, ServiceError, strangeAnswer } from './service-error.ts'

const DEFAULT_TIMEOUT = 12_000

export type Query = Readonly<Record<string, string | number | boolean | undefined>>

export function buildUrl(base: string, path: string, query: Query = {}): string {
  if (!base) throw new ServiceError('ERR_NETWORK', '服务地址未配置（检查 config 中的 *_BASE_URL）')
  // Undefined and empty values are left out, while `0` and `false` are sent: `{ a: '', b: 0 }`
  // gives `?b=0`.
  const pairs = Object.entries(query).flatMap(([name, value]) =>
    value === undefined || value === ''
      ? []
      : [`${encodeURIComponent(name)}=${encodeURIComponent(value)}`],
  )
  const url = `${base.replace(/\/$/, '')}/${path.replace(/^\//, '')}`
  return pairs.length > 0 ? `${url}?${pairs.join('&')}` : url
}

export const JSON_HEADERS = { 'Content-Type': 'application/json', Accept: 'application/json' }

const errorOf = (body: unknown): unknown => asRecord(body).error ?? body

const refusal = (status: number, { code, message, trace_id }: JsonRecord) =>
  new ServiceError(
    asText(code) || codeOfStatus(status),
    asText(message) || `HTTP ${status}`,
    status,
    asText(trace_id) || undefined,
  )

interface Timing {
  timeoutMs?: number
}

export type JsonClient = ReturnType<typeof createJsonClient>

/** For the services that speak plain JSON. An answer without a body is absent. */
export function createJsonClient(exchange: Exchange) {
  let netMs = 0

  function addNetMs(ms: number): void {
    if (ms > 0) netMs += ms
  }

  async function request(url: string, init: RequestInit, timing: Timing, timeoutText?: string) {
    // The default also holds where a caller passes `timeoutMs: undefined` explicitly.
    const { timeoutMs = DEFAULT_TIMEOUT } = timing
    const sentAt = Date.now()
    try {
      const { ok, status, text } = await exchange(url, init, { timeoutMs, timeoutText })
      const body = parseJson(text)
      // Only a success has to be JSON. A refusal with some other body goes on to the caller, which
      // can still build its error from the status.
      if (ok && text !== '' && body === undefined) throw strangeAnswer(status)
      return { ok, status, body }
    } finally {
      addNetMs(Date.now() - sentAt)
    }
  }

  return {
    /** The time that this run has spent waiting for the network. */
    netMs: (): number => netMs,
    addNetMs,

    async httpGetJson(
      base: string,
      path: string,
      { query, ...timing }: Timing & { query?: Query } = {},
    ): Promise<unknown> {
      const init = { headers: { Accept: 'application/json' } }
      const { ok, status, body } = await request(buildUrl(base, path, query), init, timing)
      if (ok) return body
      throw refusal(status, asRecord(errorOf(body)))
    },

    async httpPostJson(
      base: string,
      path: string,
      payload: unknown,
      timing: Timing = {},
    ): Promise<unknown> {
      const init = { method: 'POST', headers: JSON_HEADERS, body: JSON.stringify(payload) }
      const late = coreTranslate()('请求超时（出证明较慢，可重试或增大超时）')
      const { ok, status, body } = await request(buildUrl(base, path), init, timing, late)
      if (ok) return body
      const error = errorOf(body)
      // A bare string has no fields to read, so it is wrapped to become the message of the error.
      throw refusal(status, typeof error === 'string' ? { message: error } : asRecord(error))
    },
  }
}
