import { once } from 'node:events'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { GOOGLE_CLIENT_ID, GOOGLE_REDIRECT_URI } from '@quorl/app-core/lib'
import { startServiceNetwork } from '@quorl/dev-network'
import { expect, it, onTestFinished } from 'vitest'
import { loginsFor } from '../../tools/desktop/scripted-browser.ts'
import { createDesktop } from './desktop.ts'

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
  const net = await startServiceNetwork()
  onTestFinished(net.close)
  const desktop = await createDesktop(onTestFinished)
  const { home } = desktop
  const [services, authorityFile] = [join(home, 'services.json'), join(home, 'authority.pem')]
  writeFileSync(services, JSON.stringify(net.services))
  writeFileSync(authorityFile, net.authority)
  const own = join(home, 'own')
  mkdirSync(own)
  writeFileSync(join(own, 'xdg-open'), '#!/bin/sh\necho "$1 proxy=$https_proxy"', { mode: 0o755 })
  desktop.env.PATH = `${own}:${desktop.env.PATH}`
  const env = {
    QUORL_SERVICES_FILE: services,
    ...loginsFor(desktop, desktop.folder, {
      proxy: net.loginProxy,
      authorityFile,
      bin: join(home, 'bin'),
    }),
  }
  const program = desktop.start([], env)
  await program.said('runtime_ready')

  const open = (page: string) => desktop.run('xdg-open', { args: [page], env })
  open(GOOGLE_PAGE)
  await program.said("app_link { outcome: 'unexpected' }")
  const { stdout } = open('https://example.org/')
  if (!stdout) throw new Error('the opener is silent')
  expect(String(await once(stdout, 'data'))).toBe('https://example.org/ proxy=\n')
})
