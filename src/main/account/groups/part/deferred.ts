/** Operations of something that comes to be later: each asks for it when it is called. */
export function deferred<T extends object, Name extends keyof T>(
  get: () => T,
  ...names: readonly Name[]
): Pick<T, Name> {
  const forward =
    (name: Name) =>
    (...args: readonly unknown[]): unknown => {
      const operation = get()[name]
      if (typeof operation === 'function') return operation(...args)
    }
  return Object.fromEntries(names.map((name) => [name, forward(name)])) as Pick<T, Name>
}
