import { inspect } from 'node:util'
import { expect, onTestFinished, vi } from 'vitest'
import type { Disk } from './machine.ts'

/** The private keys of the devices on a disk, and the accounts' data keys. */
const keysOn = ({ secrets }: Disk): string[] =>
  [...secrets.values()].flatMap((text) => text.match(/(?<=^|[sS]k":")[0-9a-f]{64}/g) ?? [])

/** Collects what the console is told until the test ends. The test adds the errors that it catches. */
export function overhear() {
  const said: unknown[] = []
  for (const level of ['debug', 'info', 'log', 'warn', 'error'] as const) {
    const spy = vi.spyOn(console, level).mockImplementation((...words) => void said.push(words))
    onTestFinished(() => spy.mockRestore())
  }
  const text = () => inspect(said, { depth: null, maxArrayLength: null, maxStringLength: null })

  return {
    said,
    text,

    expectNoSecrets(disk: Disk, others: readonly string[] = []): void {
      const keys = keysOn(disk)
      expect(keys).not.toEqual([])
      const all = text()
      expect([...keys, ...others].filter((secret) => all.includes(secret))).toEqual([])
    },
  }
}
