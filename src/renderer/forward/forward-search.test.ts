/*
 * Checks that a load under way is finished before the next begins, and that answers to an outdated
 * search are thrown away. Requests wait in a list until the test resolves them, so a refresh, a
 * new query or a close can be put between a question and its answer.
 */
import { setImmediate as settled } from 'node:timers/promises'
import { expect, it } from 'vitest'
import type { TargetPage, TargetQuery } from '../../bridge/chat/index.ts'
import type { BridgeResult } from '../../bridge/index.ts'
import { createForwardSearch } from './forward-search.ts'

/** The test decides when a page is answered. */
function open() {
  const asked: (PromiseWithResolvers<BridgeResult<TargetPage>> & TargetQuery)[] = []
  const search = createForwardSearch({
    targets(query) {
      const answer = Promise.withResolvers<BridgeResult<TargetPage>>()
      asked.push({ ...answer, ...query })
      return answer.promise
    },
  })

  async function answer(name: string, cursor: string | null = null): Promise<void> {
    // Emptied before anything is resolved, so requests for further pages gather afresh and wait
    // for the next call.
    for (const { source, resolve } of asked.splice(0)) {
      const item = { id: `${source} ${name}`, name, kind: 'direct', selectable: true } as const
      resolve({ ok: true, value: { items: [item], nextCursor: cursor } })
    }
    // Runs after the pending promise callbacks, by when the search has shown its results or asked
    // for more.
    await settled()
  }
  const names = () => {
    const { results } = search.view.get()
    return results.status === 'ready'
      ? results.value.flatMap(({ targets }) => targets.map(({ name }) => name))
      : results.status
  }
  return { ...search, asked, answer, names }
}

it('ends a load however much happens meanwhile, and then loads once more', async () => {
  const { asked, refresh, answer, names } = open()
  refresh()
  refresh()
  await answer('a', 'more')
  refresh()
  // One second page for each of the two sources.
  expect(asked.map(({ cursor }) => cursor)).toEqual(['more', 'more'])
  await answer('b')
  // Both sources bring a and then b. The two refreshes made meanwhile lead to a single further
  // load, which c answers.
  expect(names()).toEqual(['a', 'b', 'a', 'b'])
  await answer('c')
  expect([names(), asked]).toEqual([['c', 'c'], []])
})

it('drops what was found for an earlier search, or after the end', async () => {
  const { asked, refresh, search, close, answer, names } = open()
  refresh()
  const old = asked.splice(0)
  search('x')
  await answer('new')
  for (const { resolve } of old) {
    // Offers another page, yet none is asked for, because the query has changed.
    resolve({ ok: true, value: { items: [], nextCursor: 'more' } })
  }
  await settled()
  expect([names(), asked]).toEqual([['new', 'new'], []])
  search('y')
  close()
  await answer('late', 'more')
  // The status is the one that search set. The late answer neither replaces it nor leads to a
  // request for the next page.
  expect([names(), asked]).toEqual(['loading', []])
})
