import type { Session } from '../../../shell/index.ts'

/** Whether a page may load a URL of one of the program's own schemes. */
export type ResourceCheck = (url: string, pageId: number) => boolean

const never: ResourceCheck = () => false

/**
 * Lets the pages load the program's own files, by their exact URLs, and the pictures and media that
 * were granted to them. Everything else is cancelled; permissions, pop-ups and navigation of their
 * own are refused by the shell.
 */
export function secureSession(
  session: Pick<Session, 'setFilter'>,
  allowedFiles: readonly string[],
  avatarAllowed = never,
  mediaAllowed = never,
): void {
  const files = new Set(allowedFiles)
  session.setFilter(
    ({ url, type, pageId }) =>
      files.has(url) ||
      (type === 'image' && avatarAllowed(url, pageId)) ||
      (type !== 'other' && mediaAllowed(url, pageId)),
  )
}
