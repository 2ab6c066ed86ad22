import { contentOf } from '../../message/index.ts'

/** The words in a message that a person would look for. Keys and addresses are none. */
export function searchableText(body: string): string {
  const content = contentOf(body)
  switch (content.kind) {
    case 'words':
      return content.words.trim()
    case 'media':
      return [content.frame.caption, content.frame.name].filter(Boolean).join(' ').trim()
    case 'contact':
    case 'invite':
      return content.card.name?.trim() ?? ''
    case 'unknown':
      return body.trim()
  }
}
