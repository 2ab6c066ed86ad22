import { it, onTestFinished, vi } from 'vitest'
import { createDesktop, type TestDesktop } from './desktop.ts'

/** A test with a desktop of its own, on a machine that may be busy with others. */
export function onDesktop(
  name: string,
  run: (desktop: TestDesktop) => Promise<void>,
  scale?: number,
): void {
  it(name, { timeout: 300_000 }, async () => run(await createDesktop(onTestFinished, scale)))
}

/** Once the check holds. */
export const eventually = <T>(check: () => T) => vi.waitFor(check, { timeout: 60_000 })
