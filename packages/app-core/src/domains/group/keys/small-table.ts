/** Before something is added to a table that must stay small: what has been there longest goes. */
export function makeRoom(
  table: { readonly size: number; keys(): Iterator<string>; delete(key: string): boolean },
  limit: number,
): void {
  if (table.size < limit) return
  const { value } = table.keys().next()
  if (value !== undefined) table.delete(value)
}
