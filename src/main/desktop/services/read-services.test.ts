import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { BUILT_IN_SERVICES } from '@quorl/app-core/lib'
import { beforeEach, expect, it, vi } from 'vitest'
import { readDesktopServices } from './read-services.ts'

const least = { relaySeedUrl: '', relayRestUrls: [], relayPeer: '' }
let profile: string
let program: string

beforeEach(() => {
  profile = mkdtempSync(join(tmpdir(), 'quorl-services-'))
  program = join(profile, 'program')
  mkdirSync(program)
  vi.stubEnv('QUORL_SERVICES_FILE', undefined)
  return () => {
    vi.unstubAllEnvs()
    rmSync(profile, { recursive: true })
  }
})

it("belongs to the build's network unless a file names another", async () => {
  expect(await readDesktopServices(profile, program)).toBe(BUILT_IN_SERVICES)

  writeFileSync(join(program, 'services.json'), JSON.stringify({ ...least, relayPeer: 'built' }))
  expect(await readDesktopServices(profile, program)).toMatchObject({ relayPeer: 'built' })

  writeFileSync(join(profile, 'services.json'), JSON.stringify({ ...least, nameBaseUrl: 'x' }))
  expect(await readDesktopServices(profile, program)).toEqual({
    ...least,
    nameBaseUrl: 'x',
    proverBaseUrl: '',
    thresholdSrvName: null,
    storeSwarm0Url: '',
    storeSwarm1Url: '',
  })
})

it('belongs to none where the file that was asked for is missing', async () => {
  writeFileSync(join(profile, 'services.json'), JSON.stringify(least))
  vi.stubEnv('QUORL_SERVICES_FILE', join(profile, 'missing.json'))
  expect(await readDesktopServices(profile, program)).toBeUndefined()
})

it.each([
  ['{', /JSON/],
  ['null', /texts/],
  ['[]', /texts/],
  [JSON.stringify({ ...least, relayRestUrls: [1] }), /texts/],
])('says which file is wrong, and how: %s', async (text, reason) => {
  const path = join(profile, 'services.json')
  writeFileSync(path, text)
  const reading = readDesktopServices(profile, program)
  await expect(reading).rejects.toMatchObject({ code: 'ERR_DESKTOP_SERVICES_CONFIG' })
  await expect(reading).rejects.toThrow(path)
  await expect(reading).rejects.toThrow(reason)
})

it('does not go on without a file that cannot be read', async () => {
  vi.stubEnv('QUORL_SERVICES_FILE', profile)
  await expect(readDesktopServices(profile, program)).rejects.toThrow('EISDIR')
})
