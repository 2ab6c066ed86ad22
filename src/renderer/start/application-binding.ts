import {
  type ApplicationIdentity,
  type DesktopClient,
  type DesktopSession,
  sameSession,
} from '../../bridge/index.ts'

const RETRY_MS = 1000

const codeOf = (error: unknown): string => {
  const { code, message } = error as { code?: unknown; message?: unknown }
  const named = [code, message].find((text) => /^ERR_[A-Z_]+$/.test(String(text)))
  return named ? String(named) : 'ERR_APPLICATION_IDENTITY'
}

/**
 * Tells who is signed in, now and after every change, or nothing while that isn't known. Without an
 * answer the window would stay blank, without even a title bar, so it asks until there is one.
 */
export function bindApplication(
  api: Pick<DesktopClient, 'getIdentity' | 'subscribe'>,
  receive: (identity?: ApplicationIdentity) => void,
): () => void {
  let disposed = false
  let ticket = 0
  let seen: DesktopSession | undefined
  let release: (() => void) | undefined

  function fail(error: unknown): string {
    const code = codeOf(error)
    console.warn('[desktop-application] identity_failed', { code })
    return code
  }

  async function fetch(expected?: DesktopSession): Promise<void> {
    const current = ++ticket
    await undefined // a change decided in the same turn cancels this before anything is asked
    if (current !== ticket) return
    try {
      const identity = await api.getIdentity()
      if (current !== ticket || (expected && !sameSession(identity.session, expected))) return
      seen = identity.session
      receive(identity)
    } catch (error) {
      if (current !== ticket) return
      if (fail(error) === 'ERR_IPC_TIMEOUT') return fetch(expected)
      receive()
      setTimeout(() => current === ticket && fetch(expected), RETRY_MS)
    }
  }

  async function subscribe(): Promise<void> {
    try {
      release = await api.subscribe((event) => {
        if (disposed) return
        if (event.kind === 'invalidated') {
          seen = undefined
          receive()
          void fetch()
        } else if (!seen || !sameSession(seen, event.snapshot.session)) {
          seen = event.snapshot.session
          void fetch(seen)
        }
      })
      if (disposed) release()
    } catch (error) {
      if (disposed) return
      ticket++
      fail(error)
      receive()
      setTimeout(() => disposed || subscribe(), RETRY_MS)
    }
  }

  void subscribe()

  return () => {
    if (disposed) return
    disposed = true
    ticket++
    release?.()
  }
}
