/*
 * Checks which changes `observeProductQuery` passes on, and what it does when the subscription
 * comes late or is refused. A small query hands its listener to `emit`, and the three handlers
 * write into one list, `heard`, so a test compares the order as well as the content.
 */
import { expect, it, vi } from 'vitest'
import type { SnapshotChange } from '../../bridge/index.ts'
import { observeProductQuery } from './product-query.ts'

type Change = SnapshotChange<string>

/**
 * The data spells out generation and revision: `snapshot(2)` carries '1.2', and `snapshot(2, 2)`
 * carries '2.2' from another session.
 */
const snapshot = (revision: number, generation = 1): Change => ({
  kind: 'snapshot',
  snapshot: { session: { account: null, generation }, revision, data: `${generation}.${revision}` },
})

function observe(subscribed: Promise<() => void> = Promise.resolve(() => {})) {
  const heard: string[] = []
  let emit: (change: Change) => void = () => {}
  const observation = observeProductQuery<string>(
    {
      subscribe(listener) {
        // This runs before `observe` returns, since the subscription is begun synchronously; that
        // is why tests may emit at once.
        emit = listener
        return subscribed
      },
    },
    {
      snapshot: ({ data }) => heard.push(data),
      invalidated: () => heard.push('over'),
      error: ({ code }) => heard.push(code),
    },
  )
  return { ...observation, heard, emit: (...changes: Change[]) => changes.forEach(emit) }
}

const failed: Change = { kind: 'error', error: { code: 'ERR_CHAT_QUERY' } }

it.each<[string, Change[], string[]]>([
  ['newer snapshots only', [snapshot(2), snapshot(2), snapshot(1), snapshot(3)], ['1.2', '1.3']],
  [
    'snapshots after an error',
    [snapshot(1), failed, snapshot(2)],
    ['1.1', failed.error.code, '1.2'],
  ],
  ['the end once, and nothing after it', [{ kind: 'invalidated' }, snapshot(1)], ['over']],
  [
    'the end when another session speaks',
    [snapshot(1), snapshot(2, 2), snapshot(3)],
    ['1.1', 'over'],
  ],
])('passes on %s', (_, changes, expected) => {
  const query = observe()
  query.emit(...changes)
  expect(query.heard).toEqual(expected)
})

it('releases a subscription that stands only after the observation was closed', async () => {
  const subscribed = Promise.withResolvers<() => void>()
  const release = vi.fn()
  const query = observe(subscribed.promise)

  // Nothing can be released yet. The release arrives later, finds the observation closed and is
  // called then.
  query.close()
  subscribed.resolve(release)
  await query.ready

  expect(release).toHaveBeenCalledOnce()
})

it('reports a refused subscription, but to nobody who has left', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  const [refused, left] = [0, 1].map(() => observe(Promise.reject(new Error('no'))))
  // Leaving comes before the rejection is handled, so the `catch` finds this one closed and stays
  // silent.
  left.close()
  await Promise.all([refused.ready, left.ready])
  warn.mockRestore()

  expect([refused.heard, left.heard]).toEqual([['ERR_PRODUCT_SUBSCRIBE'], []])
})
