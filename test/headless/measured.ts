import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ServiceNetwork } from '@quorl/dev-network'
import { ENTRY } from '../../src/main/ipc/testing/desktop.ts'
import type { ShellWindow } from '../../src/shell/index.ts'
import { createTestWindow } from './test-window.ts'
import { openWindowless } from './windowless.ts'

/** A new account to measure at a window, on real files, which go when it closes. */
export async function openMeasured(net: ServiceNetwork) {
  const profile = mkdtempSync(join(tmpdir(), 'quorl-measured-'))
  const { window, ipc, host } = createTestWindow()
  const program = await openWindowless({
    services: net.services,
    profile,
    window: window as unknown as ShellWindow,
    ipc,
    entryUrl: ENTRY,
  })
  const phone = net.phone.createAccount()
  await program.signIn((code) => net.phone.endorse(phone, code))
  await program.until((messages) => messages.hasSynced())

  return {
    ...program,
    profile,
    host,
    async close(): Promise<void> {
      await program.close()
      rmSync(profile, { recursive: true })
    },
  }
}
