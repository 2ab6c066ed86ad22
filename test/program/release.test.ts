/*
 * Builds a release from a copy of the program, for a network that exists only during the test, and
 * runs it to see that it finds those hosts by itself. The sign-in is the proof, as it needs the
 * network's services.
 */
import { cpSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startServiceNetwork } from '@quorl/dev-network'
import sharp from 'sharp'
import { expect, it, onTestFinished } from 'vitest'
import { prepareRelease } from '../../tools/build/release.ts'
import { signIn } from './desk.ts'
import { openDesktop } from './launch.ts'

it('belongs to the hosts that a release was built for, and shows its icon in menus', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'quorl-release-'))
  // Registered before the network's own cleanup, so by Vitest's default reverse order the
  // directory goes last.
  onTestFinished(() => rmSync(dir, { recursive: true }))
  // No public authority knows its hosts.
  const net = await startServiceNetwork({ dir, routed: true })
  onTestFinished(net.close)
  const desktop = await openDesktop()
  const folder = join(dir, 'out')
  cpSync(desktop.folder, folder, { recursive: true })
  // Works on the copy, which leaves `desktop.folder` as it was.
  prepareRelease(folder, {
    services: join(dir, 'services.json'),
    authority: join(dir, 'authority.pem'),
  })

  // No services file is named here: the hosts must come from the prepared folder.
  const program = desktop.start([], {}, folder)
  await program.said('runtime_ready')
  const entry = join(desktop.home, '.local/share/applications/quorl-desktop.desktop')
  const [, icon] = /^Icon=(.+)$/m.exec(readFileSync(entry, 'utf8')) ?? []
  expect(await sharp(icon).metadata()).toMatchObject({ format: 'png', width: 256 })
  await signIn(net, net.phone.createAccount(), await program.page())
  expect(await program.quit()).toBe(0)
}, 180_000)
