import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { cpSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, it, vi } from 'vitest'
import { temporaryDirectory } from '../packages/persistence/src/testing/database.ts'

/** Like the real one, it deletes what is there and takes its time. */
const NPM = `#!/bin/sh
echo "$1" >> calls
if [ "$1" = ci ]; then
  rm -rf node_modules
  until [ -e killed ]; do sleep 0.05; done
  sleep 0.5
  mkdir -p node_modules/.bin
  cp package-lock.json node_modules/.package-lock.json
else
  ln -s "${process.execPath}" node_modules/.bin/node
fi
`

/** A project that lacks its packages and has one tool. */
function newClone(): string {
  const root = temporaryDirectory()
  for (const folder of ['tools', 'bin']) mkdirSync(join(root, folder))
  cpSync(join(import.meta.dirname, 'run.mjs'), join(root, 'tools/run.mjs'))
  writeFileSync(join(root, 'tools/tool.mjs'), 'console.log("The tool runs.")')
  writeFileSync(join(root, 'package-lock.json'), '{ "packages": {} }')
  writeFileSync(join(root, 'bin/npm'), NPM, { mode: 0o755 })
  writeFileSync(join(root, 'calls'), '')
  return root
}

const START = 'node tools/run.mjs tools/tool.mjs'

it.each([
  ['the start', `exec ${START}`],
  ['npm, which had started it,', `sh -c '${START}; exit'; exit`],
])('installs once, though %s is killed and two more follow', async (_, script) => {
  const cwd = newClone()
  const env = { ...process.env, PATH: join(cwd, 'bin') + delimiter + process.env.PATH }
  const calls = () => readFileSync(join(cwd, 'calls'), 'utf8')
  const first = spawn('sh', ['-c', script], { cwd, env })
  const firstOutput = text(first.stdout) // until nothing is left of it
  await vi.waitFor(() => expect(calls()).toBe('ci\n'), 20_000)
  first.kill('SIGKILL')
  await once(first, 'exit')
  writeFileSync(join(cwd, 'killed'), '')

  const next = [START, START].map((start) => text(spawn('sh', ['-c', start], { cwd, env }).stdout))
  for (const output of next) expect(await output).toContain('The tool runs.')
  expect(await firstOutput).not.toContain('The tool runs.')
  expect(calls()).toBe('ci\nrebuild\n')
})
