import { asRecord, asText, type JsonRecord, messageOf, parseJson, sleep } from '../../lib/index.ts'
import {
  codeOfStatus,
  type Exchange,
  type ExchangeOptions,
  JSON_HEADERS,
  ServiceError,
  strangeAnswer,
} from '../http/index.ts'
import type { CallEvent, CallWatch } from './call-watch.ts'
import { createLookupProbe } from './lookup-probe.ts'
import { type PaymentDiagnostic, watchPayment } from './payment-trace.ts'

const TIMEOUT_MS = 20_000
const RETRY_DELAY_MS = 200

/** How the platforms' HTTP clients describe a connection that broke or was never made. */
const BROKEN_CONNECTION =
  /unexpected end of stream|connection (reset|abort|refused|closed)|broken pipe|stream was reset|software caused connection|failed to connect|ECONN(RESET|REFUSED|ABORTED)|EPIPE|other side closed/i

export interface PostOptions extends Pick<ExchangeOptions, 'isLong' | 'signal'> {
  timeoutMs?: number
  /** Off for a request that must not arrive twice. */
  retryNetwork?: boolean
  diagnostic?: PaymentDiagnostic
}

export type StoreTransport = ReturnType<typeof createStoreTransport>

/** The one way to the stores and relays: a JSON record goes out, a JSON record comes back. */
export function createStoreTransport(exchange: Exchange) {
  const probeLookup = createLookupProbe()
  let observer: ((code: string) => void) | undefined

  function tellObserver(code: string): void {
    try {
      observer?.(code)
    } catch (error) {
      console.warn('[http] error observer failed:', messageOf(error))
    }
  }

  /** The same bytes go out again, once, when the connection broke before any answer. */
  async function send(url: string, body: string, options: PostOptions, tell: CallWatch) {
    const { timeoutMs = TIMEOUT_MS, isLong, signal, retryNetwork = true } = options
    const init = { method: 'POST', headers: JSON_HEADERS, body }
    for (let attempt = 1; ; attempt++) {
      /** The status of an answer that has begun: the request has arrived then. */
      let begun: number | undefined
      const observeResponseClock = ({ status }: Pick<Response, 'status'>) => {
        begun = status
        tell({ step: 'answered' })
      }
      tell({ step: 'sent', attempt })
      try {
        return await exchange(url, init, { timeoutMs, isLong, signal, observeResponseClock })
      } catch (error) {
        const broken = begun === undefined && BROKEN_CONNECTION.test(String(error))
        const willRetry = broken && retryNetwork && attempt === 1
        tell({ step: 'failed', error, status: begun, willRetry })
        if (!willRetry) throw error
      }
      await sleep(RETRY_DELAY_MS)
    }
  }

  return {
    /** Who wants to know the code of every refusal. The last one set is told. */
    setServiceErrorObserver(next: ((code: string) => void) | undefined): void {
      observer = next
    },

    async postProto(
      baseUrl: string,
      path: string,
      body: JsonRecord,
      options: PostOptions = {},
    ): Promise<JsonRecord> {
      if (!baseUrl) throw new ServiceError('ERR_NETWORK', 'store/relay 地址未配置')
      const { diagnostic, timeoutMs = TIMEOUT_MS } = options
      const watches: CallWatch[] = []
      if (path.includes('swarm-lookup')) watches.push(probeLookup(baseUrl))
      if (diagnostic) watches.push(watchPayment(diagnostic, { baseUrl, path, timeoutMs }))
      const tell = (event: CallEvent) => {
        for (const watch of watches) watch(event)
      }

      const url = baseUrl.replace(/\/$/, '') + path
      const answer = await send(url, JSON.stringify(body), options, tell).finally(() =>
        tell({ step: 'ended' }),
      )
      const { ok, status, text } = answer
      const parsed = text === '' ? {} : parseJson(text)
      tell({ step: 'read', status, reply: parsed })
      // Taken for an empty record, it would say that nobody is blocked and no device is listed.
      if (ok && parsed === undefined) throw strangeAnswer(status)
      const reply = asRecord(parsed)
      if (ok) return reply

      const code = asText(reply.code) || codeOfStatus(status)
      // Not its text, which may repeat what the request said.
      if (!diagnostic) console.warn(`[http] POST ${path} → ${status} ${code}`)
      tellObserver(code)
      throw new ServiceError(code, asText(reply.message) || `HTTP ${status}`, status)
    },
  }
}
