import { expect, it, vi } from 'vitest'
import { createFlowState } from './flow-state.ts'

it('tells nothing after its end, and lets everything go once', () => {
  const told: string[] = []
  const [early, late] = [vi.fn(), vi.fn()]
  const session = { account: 'did:vq:a', generation: 1 }
  const state = createFlowState(session, { name: 'A' }, ({ kind }) => told.push(kind))
  state.onClose(early)
  state.publish({ name: 'B' })

  state.invalidate()
  state.close()
  state.invalidate()
  state.publish({ name: 'C' })
  state.onClose(late)

  expect(told).toEqual(['snapshot', 'invalidated'])
  expect(state.snapshot()).toEqual({ session, revision: 1, data: { name: 'B' } })
  expect([early, late].map(({ mock }) => mock.calls.length)).toEqual([1, 1])
})
