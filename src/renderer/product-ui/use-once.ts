import { useMemo } from 'react'

/** Something that may happen once for each combination of keys. */
export const useOnce = (...keys: unknown[]): { done: boolean } =>
  // biome-ignore lint/correctness/useExhaustiveDependencies: new keys make a new chance
  useMemo(() => ({ done: false }), keys)
