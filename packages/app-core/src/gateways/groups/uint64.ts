const MAX_UINT64 = 2n ** 64n - 1n

/** Reads a decimal text of up to 64 bits, and nothing else. */
export function parseUint64(value: unknown): bigint | undefined {
  if (typeof value !== 'string' || !/^[0-9]+$/.test(value)) return
  const number = BigInt(value)
  return number <= MAX_UINT64 ? number : undefined
}
