import { type BenchRow, NOTICED } from './compare.ts'

function show(value: number, unit: BenchRow['unit']): string {
  if (unit) return `${value.toFixed(1)} ${unit}`
  return value < 1 ? `${(value * 1000).toFixed(1)} µs` : `${value.toFixed(1)} ms`
}

const ratioOf = ({ figure, floor }: BenchRow): number => figure / floor

function verdict(row: BenchRow): string {
  if (row.target === undefined) return '-'
  return ratioOf(row) <= row.target ? `${row.target}` : `MISSED ${row.target}`
}

interface Column {
  readonly title: string
  readonly width: number
  readonly isNumber?: boolean
  cell(row: BenchRow): string
}

const COLUMNS: readonly Column[] = [
  { title: 'measured', width: 75, cell: (row) => row.measured },
  { title: 'figure', width: 10, isNumber: true, cell: (row) => show(row.figure, row.unit) },
  { title: 'floor', width: 10, isNumber: true, cell: (row) => show(row.floor, row.unit) },
  { title: 'ratio', width: 6, isNumber: true, cell: (row) => ratioOf(row).toFixed(2) },
  { title: 'target', width: 11, isNumber: true, cell: verdict },
]

/** Breaks between words; a longer word stays whole. */
const wrap = (text: string, width: number): string[] =>
  text.match(new RegExp(`\\S.{0,${width - 1}}(?=\\s|$)|\\S+`, 'g')) ?? []

function linesOf(cell: (column: Column) => string): string[] {
  const cells = COLUMNS.map((column) => wrap(cell(column), column.width))
  const height = Math.max(...cells.map((lines) => lines.length))
  return Array.from({ length: height }, (_, line) =>
    COLUMNS.map(({ width, isNumber }, index) => {
      const text = cells[index][line] ?? ''
      return isNumber ? text.padStart(width) : text.padEnd(width)
    })
      .join('  ')
      .trimEnd(),
  )
}

/** What a person notices has its own part of the table, which fits a terminal of 120 columns. */
export const tableOf = (rows: readonly BenchRow[]): string =>
  [
    ...linesOf(({ title }) => title),
    ...linesOf(({ width }) => '-'.repeat(width)),
    ...NOTICED.flatMap((noticed) => {
      const group = rows.filter((row) => row.noticed === noticed)
      const lines = group.flatMap((row) => linesOf(({ cell }) => cell(row)))
      return lines.length > 0 ? ['', `${noticed}:`, ...lines] : []
    }),
  ].join('\n')
