/*
 * Plays Apple's sign-in page and the web page that its form posts to. The first checks the request
 * and answers with a form that submits itself, carrying the attempt's state and either a token or
 * an error. The second turns those posted fields into a link that opens the program.
 */
import type { Page, PageCall } from './page.ts'
import { claimsAt } from './person.ts'
import { APPLE } from './providers.ts'

const RETURN_PAGE = `https://${APPLE.returnHost}${APPLE.returnPath}`

/**
 * One pass over the text, so the & of a new reference is not escaped again: a quote becomes &#34;,
 * which browser.ts reads back.
 */
const escaped = (text: string): string =>
  text.replace(/[&<>"]/g, (letter) => `&#${letter.charCodeAt(0)};`)

/** Apple's page sends no link itself: it posts a form to the program's own page. */
export function authorizeApple({ fields, state, answer, idToken }: PageCall): Page {
  const { state: attempt = '', nonce = '' } = fields
  const isSound =
    fields.client_id === APPLE.client &&
    fields.redirect_uri === RETURN_PAGE &&
    fields.response_type === 'code id_token' &&
    fields.response_mode === 'form_post'
  if (!isSound) return { status: 400, json: { error: 'invalid_request' } }
  // Without a form or a location, the browser of browser.ts has nowhere to go on to.
  if (answer === 'silent') return { status: 200, html: 'Sign in with Apple' }
  const claims = { ...claimsAt('apple', state), aud: APPLE.client }
  const result: Record<string, string> =
    answer === 'deny'
      ? { error: 'user_cancelled_authorize' }
      : { code: 'unused', id_token: idToken(claims, nonce) }
  // The patterns in browser.ts match this markup literally, so the order of the attributes and the
  // quotes must stay as they are.
  const inputs = Object.entries({ state: attempt, ...result }).map(
    ([name, value]) => `<input type="hidden" name="${name}" value="${escaped(value)}">`,
  )
  return {
    status: 200,
    html: `<form method="post" action="${RETURN_PAGE}">${inputs.join('')}</form>
      <script>document.forms[0].submit()</script>`,
  }
}

/** The program's own page, which hands Apple's answer to the program. */
export function returnFromApple({ fields }: PageCall): Page {
  const { state = '', id_token: idToken, error } = fields
  const result: Record<string, string> = idToken ? { id_token: idToken } : { error: error ?? '' }
  const query = new URLSearchParams({ state, ...result })
  return { status: 303, location: `${APPLE.redirect}?${query}` }
}
