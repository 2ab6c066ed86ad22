import { coreTranslate } from '../../lib/index.ts'
import type { ServerClock } from '../clock.ts'
import { ServiceError } from './service-error.ts'

export interface ExchangeOptions {
  /** For the whole exchange, the answer's body included. */
  timeoutMs: number
  signal?: AbortSignal
  timeoutText?: string
  onHead?(status: number): void
}

export interface Answer {
  status: number
  ok: boolean
  text: string
}

export type Exchange = ReturnType<typeof createExchange>

/**
 * One request with its whole answer. Without an answer it fails with `ServiceError`; an answer that
 * breaks off passes its own failure on, for then the service may have done its work.
 */
export function createExchange({ observeServerDate }: Pick<ServerClock, 'observeServerDate'>) {
  return async (url: string, init: RequestInit, options: ExchangeOptions): Promise<Answer> => {
    const { timeoutMs, signal: cancelled, timeoutText = '请求超时', onHead } = options
    const timeout = new AbortController()
    const timer = setTimeout(() => timeout.abort(), timeoutMs)
    const signal = cancelled ? AbortSignal.any([timeout.signal, cancelled]) : timeout.signal
    const sentAt = Date.now()
    let response: Response | undefined
    try {
      response = await fetch(url, { ...init, signal })
      observeServerDate(url, response.headers.get('date'), sentAt, Date.now())
      onHead?.(response.status)
      return { status: response.status, ok: response.ok, text: await response.text() }
    } catch (error) {
      if (signal.aborted) throw new ServiceError('ERR_TIMEOUT', timeoutText)
      if (response) throw error
      throw new ServiceError('ERR_NETWORK', describe(error) || coreTranslate()('网络请求失败'))
    } finally {
      clearTimeout(timer)
    }
  }
}

/** `fetch` itself only says that it failed; the reason stands in its cause. */
function describe(error: unknown): string {
  if (!(error instanceof Error)) return ''
  const code = 'code' in error ? String(error.code) : ''
  const own = error.message.includes(code) ? error.message : `${code} ${error.message}`.trim()
  return [own, describe(error.cause)].filter(Boolean).join(': ')
}
