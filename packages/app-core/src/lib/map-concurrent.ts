/** Works on at most `limit` items at a time, and starts no more of them once one has failed. */
export async function mapConcurrent<T, R>(
  items: readonly T[],
  limit: number,
  work: (item: T, index: number) => Promise<R>,
): Promise<R[]> {
  const results: R[] = []
  let next = 0

  async function worker(): Promise<void> {
    while (next < items.length) {
      const index = next++
      try {
        results[index] = await work(items[index], index)
      } catch (error) {
        next = items.length
        throw error
      }
    }
  }

  await Promise.all(Array.from({ length: limit }, worker))
  return results
}
