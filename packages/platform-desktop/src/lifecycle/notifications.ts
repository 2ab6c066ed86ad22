/*
 * Shows native notifications and turns their events into a promise that settles once: fulfilled
 * when shown or clicked, rejected on failure, closing, timeout or cancellation. A map holds a
 * cancel function for each id, and replacing, dismissing and disposing all go through it. The
 * entry outlives the promise, so a notification already shown can still be closed. Clean-up
 * happens once, whichever event comes first.
 */
import { type ErrorCode, messageOf } from '@quorl/app-core/lib'
import { CodeError } from '../lib/index.ts'

export class DesktopNotificationError extends CodeError {
  override readonly name = 'DesktopNotificationError'
}

export interface NativeNotification {
  /**
   * The overloads set `failed` apart because it alone carries a message.
   */
  on(event: 'show' | 'close' | 'click', listener: () => void): unknown
  on(event: 'failed', listener: (message: string) => void): unknown
  removeAllListeners(): unknown
  show(): void
  close(): void
}

export interface NotificationHost {
  isSupported(): boolean
  create(options: {
    readonly title: string
    readonly body: string
    readonly silent: boolean
  }): NativeNotification
}

export type DesktopNotifications = ReturnType<typeof createDesktopNotifications>

const warn = (event: string, details: Readonly<Record<string, string>>) =>
  console.warn(`[desktop-notification] ${event}`, details)

/** Silent notifications, one for each id. A click brings the window forward. */
export function createDesktopNotifications(
  host: NotificationHost,
  focusWindow: () => void,
  timeoutMs = 10_000,
) {
  /** How to cancel each notification that is on the screen or on its way. */
  const entries = new Map<string, () => void>()
  let disposed = false

  function present(id: string, title: string, body: string): Promise<void> {
    // After it has settled, further calls to `resolve` or `reject` have no effect. `fail` can
    // therefore serve a notification that was shown long ago, where just the clean-up matters.
    const { promise, resolve, reject } = Promise.withResolvers<void>()
    const native = host.create({ title, body, silent: true })
    const timer = setTimeout(() => fail('ERR_NOTIFICATION_TIMEOUT'), timeoutMs)
    const cancel = () => fail('ERR_NOTIFICATION_CANCELLED')

    function remove(mustClose = true): void {
      // The entry is this notification's own as long as it holds this very `cancel`. Once it is
      // gone or belongs to a successor, there is nothing left to clean up here.
      if (entries.get(id) !== cancel) return
      entries.delete(id)
      clearTimeout(timer)
      // Comes before `close`, so that closing it here does not return as a close event.
      native.removeAllListeners()
      if (!mustClose) return
      try {
        native.close()
      } catch (error) {
        warn('close_failed', { message: messageOf(error) })
      }
    }

    function fail(code: ErrorCode, mustClose = true): void {
      reject(new DesktopNotificationError(code))
      remove(mustClose)
    }

    // Must precede `native.show()`: `remove` does nothing without the entry, even if the call
    // throws at once.
    entries.set(id, cancel)
    native.on('show', () => {
      // Ends the wait but keeps the entry, so the notification can still be clicked, dismissed or
      // replaced.
      clearTimeout(timer)
      resolve()
    })
    native.on('failed', (message) => {
      warn('native_failed', { message })
      fail('ERR_NOTIFICATION_FAILED')
    })
    // The system has closed it already, hence no second `close`.
    native.on('close', () => fail('ERR_NOTIFICATION_CLOSED', false))
    native.on('click', () => {
      try {
        focusWindow()
      } catch (error) {
        warn('focus_failed', { message: messageOf(error) })
      }
      // A click proves that it was seen, even if no show event came before.
      resolve()
      remove()
    })
    try {
      native.show()
    } catch (error) {
      // The native error is passed on as it is, without a code of its own being put in its place.
      reject(error)
      remove()
    }
    return promise
  }

  return {
    supported: () => !disposed && host.isSupported(),

    /** Resolves once the user can see it. */
    async show(id: string, title: string, body: string): Promise<void> {
      try {
        if (disposed) throw new DesktopNotificationError('ERR_NOTIFICATION_DISPOSED')
        if (!host.isSupported()) throw new DesktopNotificationError('ERR_NOTIFICATION_UNAVAILABLE')
        // Checked before the old notification is cancelled, so a call with an empty title leaves
        // the one on the screen alone.
        if (!id || !title) throw new DesktopNotificationError('ERR_NOTIFICATION_INPUT')
        // Must run before `present` sets its own entry. Otherwise the old one would fail the check
        // in `remove` and never be closed.
        entries.get(id)?.()
        await present(id, title, body)
      } catch (error) {
        // The log gets a general code for foreign errors, while the caller gets the error itself.
        const code = error instanceof CodeError ? error.code : 'ERR_NOTIFICATION'
        warn('show_failed', { code })
        throw error
      }
    },

    // An unknown id is ignored. If the notification is not shown yet, its promise is rejected as
    // cancelled.
    dismiss: (id: string): void => entries.get(id)?.(),

    dispose(): void {
      disposed = true
      // Copied first, since each call deletes its entry from the map.
      for (const cancel of [...entries.values()]) cancel()
    },
  }
}
