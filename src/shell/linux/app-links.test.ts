import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { appLinks, withDefault } from './app-links.ts'

it.each([
  ['no list', '', '[Default Applications]\nlink=ours\n'],
  [
    'no defaults',
    '[Added]\nlink=theirs\n',
    '[Added]\nlink=theirs\n[Default Applications]\nlink=ours\n',
  ],
  [
    'another default',
    '[Default Applications]\ntext=editor\nlink=theirs\n[Added]\nlink=theirs\n',
    '[Default Applications]\nlink=ours\ntext=editor\n[Added]\nlink=theirs\n',
  ],
])("changes one line of the user's choice of programs: %s", (_, before, after) => {
  expect(withDefault(before, 'link', 'ours')).toBe(after)
})

it("takes its own entry back where the installer's opens its links", () => {
  const home = mkdtempSync(join(tmpdir(), 'quorl-links-'))
  onTestFinished(() => {
    vi.unstubAllEnvs()
    rmSync(home, { recursive: true })
  })
  symlinkSync(join(home, 'own'), join(home, 'alias'))
  vi.stubEnv('XDG_DATA_DIRS', `${join(home, 'alias')}:${join(home, 'system')}`)
  vi.stubEnv('XDG_DATA_HOME', join(home, 'own'))
  vi.stubEnv('XDG_CONFIG_HOME', join(home, 'config'))
  const [installed, own] = ['system', 'own'].map((data) => join(home, data, 'applications'))
  const entry = join(own, 'quorl.desktop')
  const links = appLinks({
    id: 'quorl',
    name: 'Quorl',
    icon: '/new.png',
    profile: home,
    language: 'en',
  })
  const claim = () => {
    for (const scheme of ['one', 'two']) links.setAsDefaultProtocolClient(scheme)
    return ['one', 'two'].every(links.isDefaultProtocolClient)
  }

  expect([claim(), claim(), existsSync(entry)]).toEqual([true, true, true])
  const before = readFileSync(entry, 'utf8')
  mkdirSync(installed, { recursive: true })
  const types = 'MimeType=x-scheme-handler/one;x-scheme-handler/two;\n'
  writeFileSync(join(installed, 'quorl.desktop'), types)
  const earlier = before.replace(/^Exec=.*/m, 'Exec=/an/earlier/version %u')
  writeFileSync(entry, earlier.replace('Icon=/new.png\n', ''))
  expect([claim(), existsSync(entry)]).toEqual([true, false])

  writeFileSync(entry, `${before}Comment=written by the user\n`)
  expect([claim(), existsSync(entry)]).toEqual([true, true])

  rmSync(entry)
  rmSync(join(installed, 'quorl.desktop'))
  mkdirSync(join(installed, 'quorl.desktop')) // as good as one that the user may not read
  expect([claim(), existsSync(entry)]).toEqual([true, true])
})
