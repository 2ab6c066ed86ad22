import { coreTranslate } from '../../lib/index.ts'
import { ServiceError, strangeAnswer } from './service-error.ts'

export interface ExchangeOptions {
  /** For the whole exchange, the answer's body included. */
  timeoutMs: number
  /** Each piece of the body begins the limit anew: a long answer may come over a slow line. */
  isLong?: boolean
  signal?: AbortSignal
  timeoutText?: string
  /** In place of the process's own. */
  fetch?: typeof globalThis.fetch
  /** Told as soon as the answer begins, before its body is read. */
  observeResponseClock?(response: Pick<Response, 'status' | 'headers'>): void
}

export interface Answer {
  status: number
  ok: boolean
  text: string
}

/** Many times what a full page of messages takes. */
const LONGEST_TEXT = 64 * 1024 * 1024
/** Others wait for the end of an answer, also where it only drips. */
const LONGEST_MS = 10 * 60_000

async function readPieces(response: Response, onPiece: () => void): Promise<string> {
  const start = performance.now()
  const decoder = new TextDecoder()
  let text = ''
  for await (const piece of response.body ?? []) {
    if (performance.now() - start < LONGEST_MS) onPiece()
    text += decoder.decode(piece, { stream: true })
    if (text.length > LONGEST_TEXT) throw strangeAnswer(response.status)
  }
  return text + decoder.decode()
}

/**
 * One request with its whole answer. Without an answer in time it fails with `ServiceError`; an
 * answer that breaks off passes its own failure on, for then the service may have done its work.
 */
export async function fetchText(
  url: string,
  init: RequestInit,
  options: ExchangeOptions,
): Promise<Answer> {
  const { timeoutMs, signal: cancelled, timeoutText = '请求超时', observeResponseClock } = options
  const { fetch = globalThis.fetch, isLong } = options
  const timeout = new AbortController()
  const begin = () => setTimeout(() => timeout.abort(), timeoutMs)
  let timer = begin()
  function beginAnew(): void {
    clearTimeout(timer)
    timer = begin()
  }
  const signal = cancelled ? AbortSignal.any([timeout.signal, cancelled]) : timeout.signal
  let response: Response | undefined
  try {
    response = await fetch(url, { ...init, signal })
    observeResponseClock?.(response)
    const text = await (isLong ? readPieces(response, beginAnew) : response.text())
    return { status: response.status, ok: response.ok, text }
  } catch (error) {
    if (signal.aborted) throw new ServiceError('ERR_TIMEOUT', timeoutText)
    if (response) throw error
    throw new ServiceError('ERR_NETWORK', describe(error) || coreTranslate()('网络请求失败'))
  } finally {
    clearTimeout(timer)
  }
}

/** `fetch` itself only says that it failed; the reason stands in its cause. */
function describe(error: unknown): string {
  if (!(error instanceof Error)) return ''
  const code = 'code' in error ? String(error.code) : ''
  const own = error.message.includes(code) ? error.message : `${code} ${error.message}`.trim()
  return [own, describe(error.cause)].filter(Boolean).join(': ')
}

export type Exchange = typeof fetchText

/** Learns the services' time from the dates of their answers. */
export interface ClockObserver {
  observeServerDate(url: string, date: string | null, sentAt: number, receivedAt: number): void
}

/** `fetchText` for the services whose time counts: each of their answers is shown to the clock. */
export function createExchange(
  { observeServerDate }: ClockObserver,
  fetch?: ExchangeOptions['fetch'],
): Exchange {
  return (url, init, options) => {
    const sentAt = Date.now()
    return fetchText(url, init, {
      fetch,
      ...options,
      observeResponseClock(response) {
        observeServerDate(url, response.headers.get('date'), sentAt, Date.now())
        options.observeResponseClock?.(response)
      },
    })
  }
}
