import { useSyncExternalStore } from 'react'

/** What a component may do with a controller's state. */
export interface Store<T> {
  get(): T
  subscribe(listener: () => void): () => void
}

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

export const useStore = <T>(store: Store<T>): T => useSyncExternalStore(store.subscribe, store.get)
