// Runs one *.bench.ts, and sends its rows to the process that started this one.
import { resolve } from 'node:path'
import type { BenchRow } from './compare.ts'

// Unlike the signal's own way, this runs the handlers that remove temporary files.
process.on('SIGTERM', () => process.exit(1))

const [file] = process.argv.slice(2)
const { default: bench }: { default: () => Promise<BenchRow[]> } = await import(resolve(file))
process.send?.(await bench(), () => process.exit())
