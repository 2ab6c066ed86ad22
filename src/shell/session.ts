import type { SchemeHandler, Session } from './api.ts'
import type { RequestRules } from './page/index.ts'

/** What the program decides about the requests of its pages, and the rules that follow from it. */
export function createSession(): { session: Session; rules: RequestRules } {
  const schemes = new Map<string, SchemeHandler>()
  let filter: RequestRules['filter'] = () => false
  return {
    rules: { schemes, filter: (request) => filter(request) },
    session: {
      handleScheme(scheme, handler) {
        schemes.set(scheme, handler)
        return () => schemes.delete(scheme)
      },
      setFilter(next) {
        filter = next
      },
    },
  }
}
