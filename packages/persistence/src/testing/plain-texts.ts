import type { ChatDaoPorts } from '../dao/index.ts'

/** The chat queries' rules of texts, for an account in which no message carries a file. */
export const PLAIN_TEXTS: Omit<ChatDaoPorts, 'dbWrite'> = {
  searchableText: (text) => text,
  parseMedia: () => null,
  mediaFrameReady: () => false,
  mediaItemSize: () => 0,
}
