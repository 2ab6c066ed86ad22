import { asText, type JsonRecord } from '../lib/index.ts'

const MAX_PAGES = 100

/** Follows a list to its end. It is incomplete when it goes on for too long or turns in a circle. */
export async function readPages(
  read: (cursor: string | undefined) => Promise<JsonRecord>,
): Promise<{ pages: JsonRecord[]; complete: boolean }> {
  const pages: JsonRecord[] = []
  let cursor: string | undefined
  while (pages.length < MAX_PAGES) {
    const page = await read(cursor)
    pages.push(page)
    const next = asText(page.nextCursor)
    if (next === '') return { pages, complete: true }
    if (next === cursor) break
    cursor = next
  }
  return { pages, complete: false }
}
