import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { paths } from './index.ts'

it.each([
  ['linux', {}, '/home/a', '/home/a/.config', '/home/a/Downloads'],
  ['linux', { XDG_CONFIG_HOME: '/nowhere' }, '/home/a', '/nowhere', '/home/a/Downloads'],
  ['darwin', {}, '/Users/a', '/Users/a/Library/Application Support', '/Users/a/Downloads'],
  ['win32', { APPDATA: 'D:\\Data' }, 'C:\\Users\\a', 'D:\\Data', 'C:\\Users\\a\\Downloads'],
  ['win32', {}, 'C:\\Users\\a', 'C:\\Users\\a\\AppData\\Roaming', 'C:\\Users\\a\\Downloads'],
])('finds the folders of a user of %s with %j', (platform, env, home, appData, downloads) => {
  expect(paths(platform, env, home)).toMatchObject({ appData, downloads })
})

it('follows a folder for downloads that the user has renamed', () => {
  const config = mkdtempSync(join(tmpdir(), 'quorl-paths-'))
  onTestFinished(() => rmSync(config, { recursive: true }))
  writeFileSync(join(config, 'user-dirs.dirs'), 'XDG_DOWNLOAD_DIR="$HOME/下载"\n')
  expect(paths('linux', { XDG_CONFIG_HOME: config }, '/home/a').downloads).toBe('/home/a/下载')
})
