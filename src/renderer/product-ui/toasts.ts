import { createStore } from '../state/index.ts'
import type { ToastRequest } from './toast.tsx'

export type Toasts = ReturnType<typeof createToasts>

/** What a screen says for a moment. Each message takes the place of the one before it. */
export function createToasts() {
  const view = createStore<{ readonly request?: ToastRequest }>({})

  return {
    view,
    /** The same id again is the same message, whose time goes on. */
    show(message: string, id: ToastRequest['id'] = crypto.randomUUID()): void {
      view.update({ request: { id, message } })
    },
    dismiss(id: ToastRequest['id']): void {
      if (view.get().request?.id === id) view.update({ request: undefined })
    },
    clear(): void {
      if (view.get().request) view.update({ request: undefined })
    },
  }
}
