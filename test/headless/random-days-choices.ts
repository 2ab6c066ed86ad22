import type { Installation } from './random-days-people.ts'

/** Without a value, nobody can tell how it stands. */
interface Choice {
  readonly by?: Installation
  readonly value?: boolean
}

/**
 * What people have set last, of whatever can be one way or the other. It counts once they have seen it
 * succeed, and not if another device of theirs has set it too: either can win.
 */
export function createChoices() {
  const choices = new Map<string, Choice>()

  return {
    /** Nothing where nobody has ever tried. */
    get: (key: string): Choice | undefined => choices.get(key),

    async set(
      who: Installation,
      key: string,
      value: boolean,
      change: () => Promise<unknown>,
    ): Promise<void> {
      const { by } = choices.get(key) ?? { by: who }
      const attempt: Choice = { by: by === who ? who : undefined }
      choices.set(key, attempt)
      await change()
      if (attempt.by && choices.get(key) === attempt) choices.set(key, { by, value })
    },
  }
}
