import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type PhoneAccount, startServiceNetwork } from '@quorl/dev-network'
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import type { DesktopGlobals } from '../../src/bridge/index.ts'
import { loginsFor } from '../../tools/desktop/scripted-browser.ts'
import type { OnEnd } from './desk.ts'
import { createDesktop } from './desktop.ts'
import { PATIENCE } from './screen.ts'

/**
 * A program whose providers are on the local network. The person also has a browser of their own,
 * which says what it is asked to open.
 */
export async function openLoginDesk(onEnd: OnEnd) {
  const net = await startServiceNetwork()
  onEnd(net.close)
  const desktop = await createDesktop(onEnd)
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

/** The workspace of that account is there. */
export async function isWith(page: Page, { did }: PhoneAccount): Promise<void> {
  const account = () =>
    page.evaluate(async () => {
      const { desktopApp } = globalThis as typeof globalThis & DesktopGlobals
      return (await desktopApp.getSnapshot()).session.account
    })
  await expect.poll(account, PATIENCE).toBe(did)
  await page.getByRole('textbox', { name: '搜索' }).waitFor()
}
