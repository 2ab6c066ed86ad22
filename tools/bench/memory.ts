import { readdirSync, readFileSync } from 'node:fs'

/** Empty for a process that is gone by now. */
function read(pid: number, file: string): string {
  try {
    return readFileSync(`/proc/${pid}/${file}`, 'utf8')
  } catch {
    return ''
  }
}

const parentOf = (pid: number) => Number(/^PPid:\s+(\d+)/m.exec(read(pid, 'status'))?.[1])

/** A process and all that it has started, which comes after it. */
export function familyOf(root: number): Set<number> {
  const pids = readdirSync('/proc').map(Number).filter(Number.isInteger)
  const children = Map.groupBy(pids, parentOf)
  const family = new Set([root])
  for (const pid of family) for (const child of children.get(pid) ?? []) family.add(child)
  return family
}

/**
 * What a process and all that it has started take up, in MiB. What they share counts once.
 * `Pss_Anon` leaves out mapped files, whose share changes with whatever else runs on the machine.
 */
export function memoryOf(root: number, kind: 'Pss' | 'Pss_Anon' = 'Pss'): number {
  const line = new RegExp(`^${kind}:\\s+(\\d+)`, 'm')
  const kibOf = (pid: number) => Number(line.exec(read(pid, 'smaps_rollup'))?.[1] ?? 0)
  return [...familyOf(root)].reduce((kib, pid) => kib + kibOf(pid), 0) / 1024
}
