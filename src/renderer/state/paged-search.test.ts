/*
 * Tests createPagedSearch with a loader whose pages the test releases by key, which is the query
 * and the cursor joined by a colon: 'a:' is the first page for a, and 'a:2' the one at cursor 2.
 * The list asked keeps the requests in order, so it also shows which calls asked for nothing.
 */
import { expect, it } from 'vitest'
import type { BridgeResult, Page } from '../../bridge/index.ts'
import { createPagedSearch } from './paged-search.ts'

type Answer = BridgeResult<Page<string>>

/** A search whose pages come when a test lets them. */
function openSearch() {
  const asked: string[] = []
  const answers = new Map<string, (answer: Answer) => void>()
  const search = createPagedSearch<string>(({ query, cursor }) => {
    const key = `${query}:${cursor ?? ''}`
    asked.push(key)
    // Asking for a key again replaces the earlier entry, so an answer goes to the latest request
    // for it.
    return new Promise((answer) => answers.set(key, answer))
  })
  return {
    ...search,
    asked,
    rows: () => search.view.get().rows,
    async page(key: string, nextCursor: string | null, ...items: string[]) {
      answers.get(key)?.({ ok: true, value: { items, nextCursor } })
      // Gives the search a turn to take the answer in before the test looks at the rows.
      await Promise.resolve()
    },
    async fail(key: string) {
      answers.get(key)?.({ ok: false, error: { code: 'ERR_ROSTER' } })
      await Promise.resolve()
    },
  }
}

it('adds page to page, each once, until the last', async () => {
  const { search, more, page, rows, asked } = openSearch()
  void search('a')
  void more() // the first one is still on its way
  await page('a:', '2', 'Ada')
  void more()
  void more()
  expect(rows()).toEqual({ status: 'ready', value: ['Ada'] })

  await page('a:2', null, 'Alan')
  void more()
  expect([asked, rows()]).toEqual([['a:', 'a:2'], { status: 'ready', value: ['Ada', 'Alan'] }])
})

it('hears only the newest search', async () => {
  const { search, more, clear, page, fail, rows } = openSearch()
  void search('a')
  await page('a:', '2', 'Ada')
  void more()
  void search('al')
  // This page belongs to the search for 'a', which 'al' has replaced, so the rows still wait for
  // the new first page.
  await page('a:2', '3', 'Anna')
  expect(rows()).toEqual({ status: 'loading' })

  await page('al:', '2', 'Alan')
  void more()
  clear()
  await fail('al:2')
  expect(rows()).toBeUndefined()
})

it('shows how the first page looks now, but takes nothing from those who have gone further', async () => {
  const { search, more, refresh, page, rows, asked } = openSearch()
  // Asks for nothing, as there is no search yet; nor does the next refresh, while the first page
  // is on its way.
  void refresh()
  void search('a')
  void refresh()
  await page('a:', '2', 'did:1')
  void refresh()
  // The rows from before stay visible while the refresh is under way.
  expect(rows()).toEqual({ status: 'ready', value: ['did:1'] })
  await page('a:', '2', 'Ada')
  expect(rows()).toEqual({ status: 'ready', value: ['Ada'] })

  void refresh()
  void more()
  // The next page was asked for after this refresh, so its answer is dropped and 'Ada' stays.
  await page('a:', '2', 'late')
  await page('a:2', null, 'Alan')
  void refresh()
  expect([asked, rows()]).toEqual([
    ['a:', 'a:', 'a:', 'a:2'],
    { status: 'ready', value: ['Ada', 'Alan'] },
  ])
})

it('begins anew after a failure', async () => {
  const { search, more, page, fail, rows, asked, view } = openSearch()
  void search('a')
  await page('a:', '2', 'Ada')
  void more()
  await fail('a:2')
  // Asks for nothing after the failure, which has also taken the place of the rows that were
  // there.
  void more()
  expect(rows()).toEqual({ status: 'failed', error: { code: 'ERR_ROSTER' } })

  // The view still knows the query, so the same search can start again from its first page.
  void search(view.get().query)
  await page('a:', null, 'Ada')
  expect([asked, rows()]).toEqual([['a:', 'a:2', 'a:'], { status: 'ready', value: ['Ada'] }])
})
