import type { ReactNode } from 'react'
import './highlight.css'

/** The text around the first place where the keyword stands in it, in whatever case. */
export function splitHighlight(
  text: string,
  keyword: string,
): readonly [before: string, hit: string, after: string] | undefined {
  const wanted = keyword.trim()
  if (wanted === '') return undefined
  const found = new RegExp(wanted.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&'), 'iu').exec(text)
  if (!found) return undefined
  const end = found.index + found[0].length
  return [text.slice(0, found.index), found[0], text.slice(end)]
}

export const SearchHit = ({ children }: { children: string }) => (
  <mark className="search-hit">{children}</mark>
)

/** The text with its hit marked. */
export function lookupHighlight(text: string, keyword: string): ReactNode {
  const parts = splitHighlight(text, keyword)
  if (!parts) return text
  const [before, hit, after] = parts
  return (
    <>
      {before}
      <SearchHit>{hit}</SearchHit>
      {after}
    </>
  )
}
