import { spawnSync } from 'node:child_process'
import { readdirSync, readFileSync, statSync } from 'node:fs'

/** Empty for a process that is gone by now. */
function read(pid: number, file: string): string {
  try {
    return readFileSync(`/proc/${pid}/${file}`, 'utf8')
  } catch {
    return ''
  }
}

const parentOf = (pid: number) => Number(/^PPid:\s+(\d+)/m.exec(read(pid, 'status'))?.[1])

/** Where nobody asks how it has ended, as in a container, a process stays listed without its command. */
export const isAlive = (pid: number): boolean => read(pid, 'cmdline') !== ''

/** A process and all that it has started, which comes after it. */
export function familyOf(root: number): Set<number> {
  const pids = readdirSync('/proc').map(Number).filter(Number.isInteger)
  const children = Map.groupBy(pids, parentOf)
  const family = new Set([root])
  for (const pid of family) for (const child of children.get(pid) ?? []) family.add(child)
  return family
}

function memoryMapOf(pid: number): string {
  const map = read(pid, 'smaps_rollup')
  if (map) return map
  // In most containers, root may see that of another user's process only as that user.
  const owner = statSync(`/proc/${pid}`, { throwIfNoEntry: false })
  const as = { uid: owner?.uid, gid: owner?.gid, encoding: 'utf8' } as const
  return spawnSync('cat', [`/proc/${pid}/smaps_rollup`], as).stdout ?? ''
}

/**
 * What a process and all that it has started take up, in MiB. What they share counts once.
 * `Pss_Anon` leaves out mapped files, whose share changes with whatever else runs on the machine.
 */
export function memoryOf(root: number, kind: 'Pss' | 'Pss_Anon' = 'Pss'): number {
  const line = new RegExp(`^${kind}:\\s+(\\d+)`, 'm')
  const kibOf = (pid: number) => Number(line.exec(memoryMapOf(pid))?.[1] ?? 0)
  return [...familyOf(root)].reduce((kib, pid) => kib + kibOf(pid), 0) / 1024
}
