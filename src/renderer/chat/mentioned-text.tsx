import { mentionSegments, type TextRange } from './mention-text.ts'
import './mentioned-text.css'

interface MentionedTextProps {
  text: string
  mentions?: readonly TextRange[]
}

/** A text that shows whom it names. */
export function MentionedText({ text, mentions = [] }: MentionedTextProps) {
  if (mentions.length === 0) return text
  return mentionSegments(text, mentions).map(({ text: part, mention }, index) => {
    // biome-ignore lint/suspicious/noArrayIndexKey: a part is nothing but its place
    return mention ? <mark key={index}>{part}</mark> : part
  })
}
