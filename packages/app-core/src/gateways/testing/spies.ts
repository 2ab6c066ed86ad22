import { onTestFinished, vi } from 'vitest'

/** The warnings from here to the end of the test. */
export function watchWarnings() {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  onTestFinished(() => warn.mockRestore())
  return warn
}

/**
 * Follows the requests to these servers from here to the end of the test; they go out as ever. What
 * an earlier test of this process still asks of its own does not count.
 */
export function watchRequests(servers: readonly string[]) {
  const spy = vi.spyOn(globalThis, 'fetch')
  onTestFinished(() => spy.mockRestore())
  const isWatched = (url: string) => servers.some((server) => url.startsWith(`${server}/`))
  return {
    /** Where the requests for this path went, in their order. */
    basesAskedFor: (path: string): string[] =>
      spy.mock.calls
        .map(([url]) => String(url))
        .filter((url) => isWatched(url) && new URL(url).pathname === path)
        .map((url) => url.slice(0, url.lastIndexOf(path))),
    /** Whether every request has failed or has the beginning of its answer. */
    allBegun: (): boolean =>
      spy.mock.settledResults.every(
        ({ type }, index) =>
          type !== 'incomplete' || !isWatched(String(spy.mock.calls[index]?.[0])),
      ),
  }
}
