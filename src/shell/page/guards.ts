import type { EnginePage } from '../engine/index.ts'
import { ShellError } from '../errors.ts'

/** The engine tells of a page's navigation right before it asks whether the page may be left. */
const NAVIGATION_MS = 1000

const LOADED = `new Promise((resolve) => {
  if (document.readyState === 'complete') resolve()
  else addEventListener('load', () => resolve())
})`

/**
 * Asked when somebody closes the window. The engine brings that forward once it has `answered`, so
 * whatever is to happen to the window instead has to wait until then.
 */
export type MayClose = (answered: Promise<unknown>) => boolean

/**
 * The page stays where it is. The engine asks before it leaves: when the page wants to move, the
 * answer is no; otherwise somebody closes the window, and `mayClose` decides.
 */
export function secureContents(session: EnginePage, mayClose: MayClose) {
  let loading = 0
  let requested = Number.NEGATIVE_INFINITY

  session.on('Page.frameRequestedNavigation', ({ frameId }) => {
    if (frameId === session.targetId) requested = performance.now()
  })
  session.on('Page.javascriptDialogOpening', ({ type }) => {
    const byPage = performance.now() - requested < NAVIGATION_MS
    requested = Number.NEGATIVE_INFINITY
    const { promise: answered, resolve } = Promise.withResolvers<void>()
    const accept = type === 'beforeunload' && (loading > 0 || (!byPage && mayClose(answered)))
    session.send('Page.handleJavaScriptDialog', { accept }).then(
      () => resolve(),
      () => resolve(), // nobody waits for the answer any more
    )
  })

  return {
    isLoading: () => loading > 0,
    /** The program's own navigation, which nobody is asked about. Settles once all is loaded. */
    async navigate(url: string): Promise<void> {
      loading++
      try {
        const { errorText } = await session.send('Page.navigate', { url })
        if (errorText) throw new ShellError('ERR_SHELL_LOAD', errorText)
      } finally {
        loading--
      }
      await session.send('Runtime.evaluate', {
        expression: LOADED,
        awaitPromise: true,
        // A page that nobody has touched is left without a question.
        userGesture: true,
      })
      // The mouse's back button would lead to the page before, and be taken for closing the window.
      await session.send('Page.resetNavigationHistory')
    },
  }
}
