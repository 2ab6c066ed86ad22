/*
 * Posts an authorization code with its verifier to Google's token endpoint and reports an ID token
 * or a short code for the failure. Network errors, refusals, the time limit and the caller's
 * cancel all come back as values.
 */
import { asRecord, asText } from '@quorl/app-core/lib'
import { providerCode } from './provider-error.ts'

export type Fetch = (url: string, init: RequestInit) => Promise<Response>

export interface ExchangeRequest {
  readonly clientId: string
  readonly redirectUri: string
  readonly code: string
  readonly verifier: string
}

/**
 * `status` is present when a response was read to its end, and absent after a network error or an
 * abort.
 */
export type ExchangeOutcome =
  { readonly idToken: string } | { readonly code: string; readonly status?: number }

const TOKEN_URL = 'https://oauth2.googleapis.com/token'
const EXCHANGE_TIMEOUT_MS = 20_000

/** A failed `fetch` tells the reason in its cause alone: a name that is not found, say. */
const networkCode = (error: unknown): string =>
  asText(asRecord(asRecord(error).cause).code) || 'network_error'

/** Trades the code of the link for the token; the verifier shows that it was asked for here. */
export async function exchangeGoogleCode(
  fetch: Fetch,
  request: ExchangeRequest,
  cancelled: AbortSignal,
): Promise<ExchangeOutcome> {
  const limit = new AbortController()
  const timer = setTimeout(() => limit.abort(), EXCHANGE_TIMEOUT_MS)
  // Either side can stop the request: the caller or the limit of 20 seconds.
  const signal = AbortSignal.any([cancelled, limit.signal])
  try {
    const response = await fetch(TOKEN_URL, {
      method: 'POST',
      signal,
      headers: { 'content-type': 'application/x-www-form-urlencoded' },
      body: new URLSearchParams({
        grant_type: 'authorization_code',
        client_id: request.clientId,
        redirect_uri: request.redirectUri,
        code: request.code,
        code_verifier: request.verifier,
      }).toString(),
    })
    const { ok, status } = response
    // A body that is no JSON counts as empty, so an HTML page with status 502 ends as
    // `other_provider_error`.
    const { id_token: idToken, error } = asRecord(await response.json().catch(() => undefined))
    // The catch above also swallows an abort while the body is being read, so it has to be asked
    // for here.
    if (signal.aborted) return { code: 'aborted' }
    if (ok && typeof idToken === 'string') return { idToken }
    return { code: ok ? 'missing_id_token' : providerCode(error), status }
  } catch (error) {
    return { code: signal.aborted ? 'aborted' : networkCode(error) }
  } finally {
    clearTimeout(timer)
  }
}
