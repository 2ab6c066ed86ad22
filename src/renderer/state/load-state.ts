import type { LoadState } from '../../bridge/index.ts'

/** The value that is there, be it the one from before. */
export const latest = <T>(state: LoadState<T>): T | undefined =>
  state.status === 'ready' ? state.value : state.previous
