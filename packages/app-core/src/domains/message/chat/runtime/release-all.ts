import { messageOf } from '../../../../lib/index.ts'

/** What fails to end keeps nothing else from it, and nobody can do more about it. */
export function releaseAll(releases: readonly (() => unknown)[]): void {
  for (const release of releases) {
    try {
      release()
    } catch (error) {
      console.warn('[relay-service] release failed (ignored):', messageOf(error))
    }
  }
}
