import { AppCoreError } from './errors.ts'

type Joined<Records extends object[]> = Records extends [
  infer First,
  ...infer Rest extends object[],
]
  ? First & Joined<Rest>
  : unknown

type Twice<Records extends object[]> = Records extends [infer First, ...infer Rest extends object[]]
  ? (keyof First & keyof Joined<Rest>) | Twice<Rest>
  : never

/**
 * What several parts give, in whatever order they stand. Of two that give the same name, one would
 * silently count for nothing: the compiler refuses it, and this does where the types hide the name.
 */
export function joined<Records extends object[]>(
  ...records: [Twice<Records>] extends [never] ? Records : { standsTwice: Twice<Records> }[]
): Joined<Records> {
  const names = records.flatMap((record) => Object.keys(record))
  const known = new Set<string>()
  for (const name of names) {
    if (known.has(name)) throw new AppCoreError('ERR_CORE_NAME_TWICE', `two parts give ${name}`)
    known.add(name)
  }
  return Object.assign({}, ...records)
}

/** A part but for what another one gives in its place. */
export function without<Part extends object, Name extends keyof Part>(
  part: Part,
  ...names: readonly Name[]
): Omit<Part, Name> {
  const rest = { ...part }
  for (const name of names) delete rest[name]
  return rest
}
