import type { Display } from './display.ts'

/**
 * Settles with the first thing that `find` makes of the windows which the window manager has in
 * hand. It looks now and after each change of that list, so what happened earlier isn't missed.
 */
function whenManaged<T>(
  { root, atoms, read, onProperty }: Display,
  signal: AbortSignal,
  find: (windows: number[]) => T | undefined | Promise<T | undefined>,
): Promise<T> {
  const { promise, resolve, reject } = Promise.withResolvers<T>()
  async function look(): Promise<void> {
    signal.throwIfAborted()
    const found = await find(await read(root, '_NET_CLIENT_LIST'))
    if (found !== undefined) resolve(found)
  }
  const check = () => void look().catch(reject)
  const stop = onProperty((_, property) => property === atoms._NET_CLIENT_LIST && check())
  signal.addEventListener('abort', check)
  check()
  return promise.finally(() => {
    stop()
    signal.removeEventListener('abort', check)
  })
}

/** The window of a process, once its manager has taken it. */
export const managedWindowOf = (display: Display, pid: number, signal: AbortSignal) =>
  whenManaged(display, signal, async (windows) => {
    // Another program's window may be gone again by now.
    const ownerOf = (window: number) => display.read(window, '_NET_WM_PID').catch(() => [])
    const owners = await Promise.all(windows.map(ownerOf))
    return windows.find((_, index) => owners[index][0] === pid)
  })

/** Settles once the manager has taken the window, or let go of it. */
export async function untilManaged(
  display: Display,
  window: number,
  isManaged: boolean,
  signal: AbortSignal,
): Promise<void> {
  await whenManaged(display, signal, (all) => all.includes(window) === isManaged || undefined)
}
