import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { temporaryDirectory } from '../../packages/persistence/src/testing/database.ts'
import { addLicences } from './licences.ts'

/** What goes along with a program that holds one package. */
function shipped(description: object, files: Readonly<Record<string, string>> = {}): string {
  const [from, to] = [temporaryDirectory(), temporaryDirectory()]
  const all = { 'package.json': JSON.stringify({ name: '@a/b', version: '1.0.0', ...description }) }
  for (const [name, text] of Object.entries({ ...all, ...files })) {
    writeFileSync(join(from, name), text)
  }
  addLicences(to, [from])
  return readFileSync(join(to, 'licences/@a/b-1.0.0.txt'), 'utf8')
}

it('gives each package the licence that it brings, or else the text of the one that it names', () => {
  const own = 'as you like '.repeat(100)
  const files = { 'LICENSE-MIT': own, NOTICE: 'made by B' }
  expect(shipped({ license: 'MIT' }, files)).toBe(`${own}\n\nmade by B`)
  const named = shipped({ license: 'MIT' }, { LICENSE: 'MIT: see elsewhere' })
  expect(named).toMatch(/^MIT: see elsewhere\n\nMIT License[\s\S]*Permission is hereby granted/)
  expect(shipped({ license: 'MIT', author: 'B' })).toContain('Copyright (c) B\n')
  expect(shipped({ license: '(Apache-2.0 OR MIT)' })).toContain('Apache License\nVersion 2.0')
})

it.each([{}, { license: 'UNLICENSED' }, { license: 'SEE LICENSE IN ...' }])(
  'ships nothing that %j may forbid',
  (description) => {
    expect(() => shipped(description)).toThrow('The package @a/b names no known licence')
  },
)
