/** A run of text, or a link in it. */
export interface LinkSegment {
  readonly text: string
  readonly url?: string
}

/** A link ends where Chinese text or punctuation follows it without a blank. */
const LINK = /https?:\/\/[^\s<>"')\]\u3000-\u303f\u4e00-\u9fff\uff00-\uffef]+/gi

export function linkifySegments(text: string): LinkSegment[] {
  const segments: LinkSegment[] = []
  let plainFrom = 0
  for (const match of text.matchAll(LINK)) {
    const url = withoutClosingMarks(match[0])
    if (match.index > plainFrom) segments.push({ text: text.slice(plainFrom, match.index) })
    segments.push({ text: url, url })
    plainFrom = match.index + url.length
  }
  if (plainFrom < text.length || segments.length === 0) {
    segments.push({ text: text.slice(plainFrom) })
  }
  return segments
}

/** As it would be fetched, with the marks that end it; null where there is none. */
export function firstUrl(text: string): string | null {
  const [link = ''] = text.match(LINK) ?? []
  return URL.parse(link)?.href ?? null
}

/** Who a page belongs to, in short; empty for what is no address. */
export const displayHost = (address: string): string =>
  URL.parse(address)?.host.replace(/^www\./, '') ?? ''

/** They belong to the sentence. A pattern would take long over a text of many dots. */
function withoutClosingMarks(link: string): string {
  let end = link.length
  while ('.,;:!?'.includes(link[end - 1])) end--
  return link.slice(0, end)
}
