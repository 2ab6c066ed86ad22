import { DesktopBridgeError, type ErrorCode } from './errors.ts'

/** Whether a value from the other side is what it must be. Nothing is converted or filled in. */
export type Rule<T = unknown> = (value: unknown) => value is T
export type Checked<R> = R extends Rule<infer T> ? T : never

type Fields = Readonly<Record<string, Rule>>
type Flat<T> = { [K in keyof T]: T[K] }
type RecordOf<F extends Fields> = { readonly [K in keyof F]: Checked<F[K]> }
type VariantOf<K extends string, V extends Readonly<Record<string, Fields>>> = {
  [N in keyof V & string]: Flat<{ readonly [P in K]: N } & RecordOf<V[N]>>
}[keyof V & string]

const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** No rule but an optional one takes the `undefined` of a field that is missing. */
function hasExactly(value: Readonly<Record<string, unknown>>, fields: Fields): boolean {
  return (
    Object.keys(value).every((name) => Object.hasOwn(fields, name)) &&
    Object.entries(fields).every(([name, rule]) => rule(value[name]))
  )
}

/** Lengths count UTF-16 code units. */
export const text =
  (shortest: number, longest = Number.POSITIVE_INFINITY): Rule<string> =>
  (value): value is string =>
    typeof value === 'string' && value.length >= shortest && value.length <= longest

/** A text that may become a file name, a key or a line of a log. */
export const plainText =
  (shortest: number, longest: number): Rule<string> =>
  (value): value is string =>
    text(shortest, longest)(value) && !value.includes('\0')

export const matching =
  (pattern: RegExp): Rule<string> =>
  (value): value is string =>
    typeof value === 'string' && pattern.test(value)

export const boolean: Rule<boolean> = (value) => typeof value === 'boolean'

export const integer =
  (least = Number.MIN_SAFE_INTEGER): Rule<number> =>
  (value): value is number =>
    Number.isSafeInteger(value) && (value as number) >= least

export const oneOf =
  <const T>(...values: readonly T[]): Rule<T> =>
  (value): value is T =>
    values.includes(value as T)

export const listOf =
  <T>(rule: Rule<T>, shortest: number, longest: number): Rule<readonly T[]> =>
  (value): value is readonly T[] =>
    Array.isArray(value) &&
    value.length >= shortest &&
    value.length <= longest &&
    value.every((item) => rule(item))

/** For a field that may be missing. */
export const optional =
  <T>(rule: Rule<T>): Rule<T | undefined> =>
  (value): value is T | undefined =>
    value === undefined || rule(value)

export const either =
  <R extends readonly Rule[]>(...rules: R): Rule<Checked<R[number]>> =>
  (value): value is Checked<R[number]> =>
    rules.some((rule) => rule(value))

/** A record of exactly these fields. */
export const record =
  <F extends Fields>(fields: F): Rule<Flat<RecordOf<F>>> =>
  (value): value is Flat<RecordOf<F>> =>
    isRecord(value) && hasExactly(value, fields)

/** A record whose field `key` names its form, and that has exactly the fields of that form. */
export const variants =
  <K extends string, V extends Readonly<Record<string, Fields>>>(
    key: K,
    forms: V,
  ): Rule<VariantOf<K, V>> =>
  (value): value is VariantOf<K, V> => {
    if (!isRecord(value)) return false
    const name = value[key]
    if (typeof name !== 'string' || !Object.hasOwn(forms, name)) return false
    return hasExactly(value, { [key]: oneOf(name), ...forms[name] })
  }

/** For what the fields must be to each other. */
export const where =
  <T>(rule: Rule<T>, holds: (value: T) => boolean): Rule<T> =>
  (value): value is T =>
    rule(value) && holds(value)

/** Whatever the page sends is unknown until it has passed here. */
export const parser =
  <T>(rule: Rule<T>, code: ErrorCode = 'ERR_IPC_ARGUMENT') =>
  (raw: unknown): T => {
    if (rule(raw)) return raw
    throw new DesktopBridgeError(code)
  }

export const nothing: Rule<null> = (value) => value === null
export const id = plainText(1, 256)
export const ids = listOf(id, 0, 1000)
