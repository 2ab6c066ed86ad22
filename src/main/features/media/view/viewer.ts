import type { ViewerState } from '../../../../bridge/chat/index.ts'

export type OpenViewer = Exclude<ViewerState, { status: 'closed' }>

const CLOSED: ViewerState = { status: 'closed' }

/** What the user looks at or listens to, and what can be stepped to from there. */
export function createViewer() {
  let state = CLOSED
  let sequence: readonly string[] = []
  let generation = 0
  let endings: (() => void)[] = []

  function clear(): void {
    const over = endings
    state = CLOSED
    sequence = []
    generation++
    endings = []
    for (const end of over) end()
  }

  return {
    clear,
    state: (): ViewerState => state,
    sequence: () => sequence,
    /** Another one whenever something else is shown. */
    generation: () => generation,
    shows: (assetId: string): boolean => state.status !== 'closed' && state.assetId === assetId,

    show(next: OpenViewer, steps: readonly string[]): void {
      clear()
      state = next
      sequence = steps
    },

    /** The same asset, in another way. */
    change(next: OpenViewer): void {
      state = state.status === 'closed' ? next : { ...next, assetId: state.assetId }
    },

    /** For what is needed only until something else is shown, or nothing. */
    whenLeft(end: () => void): void {
      endings.push(end)
    },

    /** These files alone are still there. */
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
