/** Made when it is first needed: loading its tables would hold up the start. */
let segmenter: Intl.Segmenter | undefined

/**
 * In older engines, the time for one pass grows with the square of the text's length: 10 s for
 * 20,000 family emoji. So the segmenter gets this many code units at a time.
 */
const WINDOW = 1024

/** What a reader takes for single characters: a family emoji is one. */
export function* splitGraphemes(text: string): Generator<string, void> {
  segmenter ??= new Intl.Segmenter(undefined, { granularity: 'grapheme' })
  let size = WINDOW
  for (let start = 0; start < text.length; ) {
    let end = start + size
    // Half of a surrogate pair would count as a character of its own.
    if ((text.codePointAt(end - 1) ?? 0) > 0xffff) end++
    const clusters = Array.from(segmenter.segment(text.slice(start, end)), ({ segment }) => segment)
    // The last one may go on behind the window.
    if (end < text.length) clusters.pop()
    // A character longer than the window is looked for in one of twice the size.
    size = clusters.length > 0 ? WINDOW : 2 * size
    for (const cluster of clusters) start += cluster.length
    yield* clusters
  }
}

export const MAX_CHAT_TEXT_GRAPHEMES = 20_000

export function exceedsChatTextLimit(text: string): boolean {
  if (text.length <= MAX_CHAT_TEXT_GRAPHEMES) return false
  let count = 0
  for (const _ of splitGraphemes(text)) {
    if (++count > MAX_CHAT_TEXT_GRAPHEMES) return true
  }
  return false
}
