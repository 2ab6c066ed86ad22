import type { ViewerState } from '../../../../bridge/chat/index.ts'

export type OpenViewer = Exclude<ViewerState, { status: 'closed' }>

const CLOSED: ViewerState = { status: 'closed' }

/** What the user looks at or listens to, and what can be stepped to from there. */
export function createViewer(cancelLoading: (assetId: string) => void) {
  let state = CLOSED
  let sequence: readonly string[] = []
  let generation = 0
  let release: (() => void) | undefined

  function clear(): void {
    const left = state
    const over = release
    state = CLOSED
    sequence = []
    generation++
    release = undefined
    if (left.status === 'loading') cancelLoading(left.assetId)
    over?.()
  }

  return {
    clear,
    state: (): ViewerState => state,
    sequence: () => sequence,
    /** Another one whenever something else is shown: what was begun before may change nothing. */
    generation: () => generation,
    shows: (assetId: string): boolean => state.status !== 'closed' && state.assetId === assetId,

    show(next: OpenViewer, steps: readonly string[]): void {
      clear()
      state = next
      sequence = steps
    },

    /** The same asset, in another way. The file behind it is held until something else is shown. */
    change(next: OpenViewer, held?: () => void): void {
      state = state.status === 'closed' ? next : { ...next, assetId: state.assetId }
      release = held ?? release
    },

    /** A message has left, and is known by another id since. */
    rename(from: string, to: string): void {
      const renamed = (assetId: string) =>
        assetId.startsWith(`${from}/`) ? to + assetId.slice(from.length) : assetId
      if (state.status !== 'closed') state = { ...state, assetId: renamed(state.assetId) }
      sequence = sequence.map(renamed)
    },

    /** These messages alone are still there. */
    keep(isThere: (assetId: string) => boolean): void {
      if (state.status === 'closed') return
      if (!isThere(state.assetId)) clear()
      else if (!sequence.every(isThere)) sequence = sequence.filter(isThere)
    },

    view(): ViewerState {
      if (state.status === 'closed') return state
      const index = sequence.indexOf(state.assetId)
      return index < 0 ? state : { ...state, navigation: { index, count: sequence.length } }
    },
  }
}
