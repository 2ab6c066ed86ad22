// Prints one table over every *.bench.ts of the project; words behind the command choose among them.
import { globSync } from 'node:fs'
import { resolve } from 'node:path'
import type { BenchRow } from './bench/compare.ts'

const wanted = process.argv.slice(2)
const files = globSync('**/*.bench.ts', {
  exclude: (name) => name === 'node_modules' || name === 'out',
}).filter((file) => wanted.every((word) => file.includes(word)))

const show = (value: number, unit = 'ms'): string =>
  unit === 'ms' && value < 1 ? `${(value * 1000).toFixed(1)} µs` : `${value.toFixed(1)} ${unit}`

const table = []
for (const file of files.sort()) {
  const { default: bench }: { default: () => Promise<BenchRow[]> } = await import(resolve(file))
  for (const { measured, noticed, figure, floor, unit, target } of await bench()) {
    const ratio = figure / floor
    table.push({
      measured,
      figure: show(figure, unit),
      floor: show(floor, unit),
      ratio: ratio.toFixed(2),
      target: target === undefined ? '-' : `${target}${ratio > target ? ' (missed)' : ''}`,
      noticed,
    })
  }
}
console.table(table)
process.exit()
