/*
 * Plays Google's sign-in with a code and its exchange for a token. The authorize step makes the
 * token at once and keeps it under a fresh code, together with the challenge of the request. The
 * exchange step hands it out to whoever brings that code and the verifier behind the challenge, so
 * both have to come from the same createGoogle call.
 */
import { createHash, randomUUID } from 'node:crypto'
import type { Page, PageCall } from './page.ts'
import { claimsAt } from './person.ts'
import { GOOGLE } from './providers.ts'

interface Grant {
  readonly challenge: string
  readonly idToken: string
}

const refuse = (error: string): Page => ({ status: 400, json: { error } })

/** Google's page, and the exchange of its code for a token. */
export function createGoogle() {
  /** By their codes, each of which can be used once. */
  const grants = new Map<string, Grant>()

  function authorize({ fields, state, answer, idToken }: PageCall): Page {
    const { state: attempt = '', nonce = '', code_challenge: challenge = '' } = fields
    const isSound =
      fields.client_id === GOOGLE.client &&
      fields.redirect_uri === GOOGLE.redirect &&
      fields.response_type === 'code' &&
      fields.code_challenge_method === 'S256' &&
      fields.scope?.split(' ').includes('openid') &&
      challenge !== ''
    // Comes before the chosen answer, so a malformed request gets 400 even when the person would
    // have denied it.
    if (!isSound) return refuse('invalid_request')
    if (answer === 'silent') return { status: 200, html: 'Sign in with Google' }
    // The state goes back unchanged with a code as well as with an error.
    const back = (result: Record<string, string>): Page => ({
      status: 302,
      location: `${GOOGLE.redirect}?${new URLSearchParams({ state: attempt, ...result })}`,
    })
    if (answer === 'deny') return back({ error: 'access_denied' })
    const code = `4/${randomUUID()}`
    const claims = { ...claimsAt('google', state), aud: GOOGLE.client }
    grants.set(code, { challenge, idToken: idToken(claims, nonce) })
    return back({ code })
  }

  function exchange({ fields }: PageCall): Page {
    const { code = '', code_verifier: verifier = '' } = fields
    const grant = grants.get(code)
    // Taken out before the checks, so a failed exchange uses up the code too.
    grants.delete(code)
    // The challenge is the SHA-256 of the verifier in base64url without padding, compared as text.
    const isSound =
      fields.grant_type === 'authorization_code' &&
      fields.client_id === GOOGLE.client &&
      fields.redirect_uri === GOOGLE.redirect &&
      createHash('sha256').update(verifier).digest('base64url') === grant?.challenge
    return grant && isSound
      ? { status: 200, json: { id_token: grant.idToken, token_type: 'Bearer', expires_in: 3599 } }
      : refuse('invalid_grant')
  }

  return { authorize, exchange }
}
