/*
 * Serves the providers' pages from one request listener. It finds a page by method, host and path,
 * gathers the fields from the query or the posted form, and writes what the page returns as a
 * redirect, JSON or HTML. The state is shared with the rest of the network and decides how the
 * person in the browser answers.
 */
import type { RequestListener } from 'node:http'
import { text } from 'node:stream/consumers'
import type { State } from '../state.ts'
import type { Claims } from '../store/gates.ts'
import { authorizeApple, returnFromApple } from './apple.ts'
import { createGoogle } from './google.ts'
import type { Page, PageCall } from './page.ts'
import { APPLE, GOOGLE } from './providers.ts'

interface PagesOptions {
  readonly state: State
  /** One that ran out `age` milliseconds after it was made. */
  idToken(claims: Claims, nonce: string, age: number): string
}

const LATE_MS = 2 * 3600_000

/** Every page of the providers, by method, host and path. */
export function createPages({ state, idToken }: PagesOptions): RequestListener {
  // Made once for the listener, because a code given out by one request is exchanged in another.
  const google = createGoogle()
  const pages = new Map<string, (call: PageCall) => Page>([
    [`GET ${GOOGLE.pages}/o/oauth2/v2/auth`, google.authorize],
    [`POST ${GOOGLE.tokens}/token`, google.exchange],
    [`GET ${APPLE.pages}/auth/authorize`, authorizeApple],
    [`POST ${APPLE.returnHost}${APPLE.returnPath}`, returnFromApple],
  ])

  return async (request, response) => {
    const { method, headers, url = '/' } = request
    // The base only makes a bare path parse; the host that counts is in the header.
    const { pathname, searchParams } = new URL(url, 'https://localhost')
    const page = pages.get(`${method} ${headers.host}${pathname}`)
    if (!page) {
      response.writeHead(404).end()
      return
    }
    // The query of a POST is ignored. If a name comes twice, its last value stands.
    const form = method === 'POST' ? new URLSearchParams(await text(request)) : searchParams
    const { browser: answer } = state
    const made = page({
      fields: Object.fromEntries(form),
      state,
      answer,
      // A late answer gets a token that ran out two hours after it was made, by the age passed on
      // here.
      idToken: (claims, nonce) => idToken(claims, nonce, answer === 'late' ? LATE_MS : 0),
    })
    const { status } = made
    if ('location' in made) response.writeHead(status, { location: made.location }).end()
    else if ('json' in made) {
      response.writeHead(status, { 'content-type': 'application/json' })
      response.end(JSON.stringify(made.json))
    } else response.writeHead(status, { 'content-type': 'text/html' }).end(made.html)
  }
}
