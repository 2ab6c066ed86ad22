// Runs one *.bench.ts, and sends its rows to the process that started this one.
import { pathToFileURL } from 'node:url'
import type { BenchRow } from './compare.ts'

// Unlike the signal's own way, this runs the handlers that remove temporary files.
process.on('SIGTERM', () => process.exit(1))

const [file] = process.argv.slice(2)
const { default: bench }: { default: () => Promise<BenchRow[]> } = await import(
  pathToFileURL(file).href
)
process.send?.(await bench(), () => process.exit())
