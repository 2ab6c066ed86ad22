import { once } from 'node:events'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { GOOGLE_CLIENT_ID, GOOGLE_REDIRECT_URI } from '@quorl/app-core/lib'
import { newLogin, startServiceNetwork } from '@quorl/dev-network'
import { expect, it, onTestFinished, vi } from 'vitest'
import type { DesktopGlobals } from '../../src/bridge/index.ts'
import { loginsFor } from '../../tools/desktop/scripted-browser.ts'
import { createDesktop } from './desktop.ts'
import { PATIENCE } from './screen.ts'

const GOOGLE_PAGE = `https://accounts.google.com/o/oauth2/v2/auth?${new URLSearchParams({
  client_id: GOOGLE_CLIENT_ID,
  redirect_uri: GOOGLE_REDIRECT_URI,
  response_type: 'code',
  scope: 'openid',
  code_challenge: 'challenge',
  code_challenge_method: 'S256',
  state: 'nobody-waits',
})}`

/** A program whose providers are on the local network. The person has a browser of their own. */
async function start() {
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
  return { net, desktop, env, program }
}

it("brings a login's link to the program, and leaves other pages to the person's browser", async () => {
  const { desktop, env, program } = await start()
  const open = (page: string) => desktop.run('xdg-open', { args: [page], env })
  open(GOOGLE_PAGE)
  await program.said("app_link { outcome: 'unexpected' }")
  const { stdout } = open('https://example.org/')
  if (!stdout) throw new Error('the opener is silent')
  expect(String(await once(stdout, 'data'))).toBe('https://example.org/ proxy=\n')
})

type Scope = typeof globalThis & DesktopGlobals

it.each(['google', 'wallet'] as const)(
  'signs in by %s, as its page asks for it',
  async (channel) => {
    const { net, program } = await start()
    const login = channel === 'google' ? newLogin(channel, 'alice') : net.wallet
    const { did } = net.phone.createAccount(login)
    const page = await program.page()
    const state = () =>
      page.evaluate(async () => {
        const answer = await (globalThis as Scope).desktopExternalLogin?.getSnapshot()
        return answer?.ok ? answer.value.data : undefined
      })

    await page.evaluate(
      (channel) => (globalThis as Scope).desktopExternalLogin?.start({ channel }),
      channel,
    )
    if (channel === 'wallet') {
      const uri = await vi.waitFor(async () => {
        const shown = await state()
        return shown?.phase === 'wallet-qr' ? shown.uri : Promise.reject(shown)
      }, PATIENCE)
      await net.wallet.pair(uri)
    }
    await expect.poll(state, PATIENCE).toMatchObject({ phase: 'completed', outcome: 'signed-in' })
    const { session } = await page.evaluate(() => (globalThis as Scope).desktopApp.getSnapshot())
    expect(session.account).toBe(did)

    const lines = program.lines.join('\n')
    expect(lines).toContain("app_links { 'com.tarnholm.kestro': 'skipped', kestroapp: 'skipped' }")
    expect(lines).not.toMatch(/eyJ|wc:|symKey|"level"|session_/)
    expect(await program.quit()).toBe(0)
  },
)
