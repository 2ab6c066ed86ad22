import { existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { giveTo, ordinaryUser } from './ordinary-user.ts'
import { openVirtualDesktop } from './virtual-desktop.ts'

it("has a keyring of its own, and leaves the user's alone", async () => {
  const home = mkdtempSync(join(tmpdir(), 'quorl-home-'))
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }))
  const user = ordinaryUser()
  giveTo(user, home)
  const data = join(home, 'virtual')

  const desktop = await openVirtualDesktop(user, home, 1, data)
  onTestFinished(desktop.close)

  expect(readdirSync(join(data, 'keyrings'))).toContain('login.keyring')
  expect(existsSync(join(home, '.local/share/keyrings'))).toBe(false)
})
