/** Work on a key that is under way is joined: whoever asks meanwhile shares its outcome. */
export function pendingGroupWork<Key, T>() {
  const pending = new Map<Key, Promise<T>>()

  return (key: Key, start: () => Promise<T>): Promise<T> => {
    const work = pending.get(key) ?? start().finally(() => pending.delete(key))
    pending.set(key, work)
    return work
  }
}
