import { createStore } from '../state/index.ts'
import type { Thread } from './thread.ts'

interface Selected {
  /** Whether messages are being marked. */
  readonly isActive: boolean
  readonly ids: ReadonlySet<string>
}

export type Selection = ReturnType<typeof createSelection>

/**
 * The marked messages. They are apart from the thread's view, so that a tick draws nothing else anew.
 * The main process keeps them; until it tells of a tick, the page shows what was clicked.
 */
export function createSelection(thread: Thread) {
  const selected = createStore<Selected>({ isActive: false, ids: new Set() })
  let tickRequestId: string | undefined

  function show(isActive: boolean, ids: readonly string[]): void {
    const before = selected.get()
    const isSame = ids.length === before.ids.size && ids.every((id) => before.ids.has(id))
    if (isActive !== before.isActive || !isSame) selected.update({ isActive, ids: new Set(ids) })
  }

  function follow(): void {
    const { page } = thread.view.get()
    if (tickRequestId && page && !page.operations[tickRequestId]) return
    tickRequestId = undefined
    show(page?.selection.active ?? false, page?.selection.ids ?? [])
  }
  const stop = thread.view.subscribe(follow)

  return {
    selected,

    async toggle(messageId: string): Promise<void> {
      const ids = new Set(selected.get().ids)
      if (!ids.delete(messageId)) ids.add(messageId)
      const requestId = crypto.randomUUID()
      tickRequestId = requestId
      const messageIds = [...ids]
      show(true, messageIds)
      const isTaken = await thread.execute({ action: 'select', messageIds }, { requestId })
      if (isTaken || tickRequestId !== requestId) return
      tickRequestId = undefined
      follow()
    },

    async cancel(): Promise<void> {
      await thread.execute({ action: 'cancel-selection' })
    },

    close: stop,
  }
}
