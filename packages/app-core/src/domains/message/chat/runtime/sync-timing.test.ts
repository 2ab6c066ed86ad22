/*
 * Runs one whole sync pass on a fake clock and compares the complete report, so every figure is
 * exact.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { createMessageDeps } from '../dependencies.ts'
import { createSyncTiming } from './sync-timing.ts'

beforeEach(() => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
})

function timing() {
  const diag = vi.fn()
  const deps = createMessageDeps()
  deps.configureMessageDeps({ diag })
  // Catches what chatDiag passes on and keeps only the ctx of its fourth argument.
  return { ...createSyncTiming(deps), reports: () => diag.mock.calls.map(([, , , { ctx }]) => ctx) }
}

it('sums up a pass, failed steps included, and forgets what came before it', async () => {
  const { reports, ...sync } = timing()
  // Recorded before the pass begins, so these 999 ms must not show up in the report.
  sync.addSyncMs('network', 999)
  sync.beginSyncTiming()
  // One more than the timeline lists: the thirteenth start, at 120 ms, is dropped and the list
  // ends at 110.
  for (let peer = 0; peer < 13; peer++) {
    sync.noteTimeline('peerStart')
    vi.advanceTimersByTime(10)
  }
  const failing = sync.timed('network', async () => {
    vi.advanceTimersByTime(70)
    throw new Error('ERR_NETWORK')
  })
  await expect(failing).rejects.toThrow('ERR_NETWORK')
  sync.countSync('msgs', 3)
  for (const skipped of [0, 9, 10, 499, 500]) sync.noteSkipped(skipped)
  for (const position of [1, -1, 1]) sync.noteWrapIndex(position)
  sync.bumpSync('swarmHit')
  sync.reportSyncTiming({ peers: 2 })
  // The first report ended the pass, so this one must add nothing.
  sync.reportSyncTiming({ peers: 2 })

  // The total is 13 × 10 + 70 = 200 ms, and 200 / 3 messages rounds to 67 ms each.
  expect(reports()).toEqual([
    {
      total: '200ms',
      peers: '2',
      groups: '0',
      pages: '0',
      msgs: '3',
      keys: '0',
      perMsg: '67ms',
      wrapIdx: '-1:1 1:2',
      skipped: '0:1 1-9:1 10-99:1 100-499:1 500+:1',
      skippedMax: '500',
      n_swarmHit: '1',
      tl_s: '0,10,20,30,40,50,60,70,80,90,100,110',
      tl_in: '-',
      tl_out: '-',
      tl_e: '-',
      network: '70ms/1',
    },
  ])
})
