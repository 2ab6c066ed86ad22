/*
 * Opens two links as another program would, through `xdg-open`, and checks where each one ends up.
 */
import { once } from 'node:events'
import { GOOGLE_CLIENT_ID, GOOGLE_REDIRECT_URI } from '@quorl/app-core/lib'
import { expect, it, onTestFinished } from 'vitest'
import { openLoginDesk } from './login-desk.ts'

/**
 * The `state` belongs to no login that was begun here, which is why the program reports the
 * returning link as 'unexpected'.
 */
const GOOGLE_PAGE = `https://accounts.google.com/o/oauth2/v2/auth?${new URLSearchParams({
  client_id: GOOGLE_CLIENT_ID,
  redirect_uri: GOOGLE_REDIRECT_URI,
  response_type: 'code',
  scope: 'openid',
  code_challenge: 'challenge',
  code_challenge_method: 'S256',
  state: 'nobody-waits',
})}`

it("brings a login's link to the program, and leaves other pages to the person's browser", async () => {
  const { desktop, env, program } = await openLoginDesk(onTestFinished)
  const open = (page: string) => desktop.run('xdg-open', { args: [page], env })
  open(GOOGLE_PAGE)
  await program.said("app_link { outcome: 'unexpected' }")
  const { stdout } = open('https://example.org/')
  if (!stdout) throw new Error('the opener is silent')
  // Compares the first output whole, so anything printed before it fails too.
  expect(String(await once(stdout, 'data'))).toBe('https://example.org/ proxy=\n')
})
