import { useSyncExternalStore } from 'react'

type Store<T extends object> = ReturnType<typeof createStore<T>>

/** A record that controllers change and components follow. */
export function createStore<T extends object>(initial: T) {
  const listeners = new Set<() => void>()
  let value = initial

  return {
    get: (): T => value,

    /** Makes a new record of the old one and the changes, and tells everybody. */
    update(changes: Partial<T>): void {
      value = { ...value, ...changes }
      for (const listener of [...listeners]) listener()
    },

    subscribe(listener: () => void): () => void {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
}

export const useStore = <T extends object>(store: Pick<Store<T>, 'get' | 'subscribe'>): T =>
  useSyncExternalStore(store.subscribe, store.get)
