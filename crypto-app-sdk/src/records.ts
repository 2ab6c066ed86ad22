/** Whether something parsed is an object that holds a text under each of these names. */
export const hasTexts = <K extends string>(
  value: unknown,
  ...names: K[]
): value is Record<K, string> & Record<string, unknown> =>
  typeof value === 'object' &&
  value !== null &&
  names.every((name) => typeof (value as Record<string, unknown>)[name] === 'string')
