/** A hidden page paints nothing, and what waits for it must not wait for ever. */
const LONGEST_MS = 100

/** Resolves once the page has shown what it was told before. */
export const painted = (): Promise<void> =>
  new Promise((resolve) => {
    requestAnimationFrame(() => setTimeout(resolve))
    setTimeout(resolve, LONGEST_MS)
  })
