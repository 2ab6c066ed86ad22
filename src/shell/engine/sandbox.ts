import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'

/** Makes the sandbox as root where ordinary users can't. */
const HELPER = '/usr/lib/chromium/chrome-sandbox'

/** The right to administer the system, without which root can't make one either. */
const ADMINISTRATION = 1n << 21n

function mayAdminister(): boolean {
  const [, rights = '0'] =
    /^CapBnd:\s*(\w+)$/m.exec(readFileSync('/proc/self/status', 'utf8')) ?? []
  return (BigInt(`0x${rights}`) & ADMINISTRATION) !== 0n
}

/** Whether the engine can have a sandbox for its pages. Most containers keep everybody from making one. */
export const maySandbox = (): boolean =>
  (existsSync(HELPER) && mayAdminister()) || spawnSync('unshare', ['--user', 'true']).status === 0
