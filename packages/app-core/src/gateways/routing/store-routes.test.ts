import { expect, it, vi } from 'vitest'
import { ServiceError } from '../http/index.ts'
import { activateCore } from '../testing/core.ts'
import { watchWarnings } from '../testing/spies.ts'
import { createStoreRoutes, withRouteSelfHeal } from './store-routes.ts'

it('takes the configured store when no relay answers, or none names a store', async () => {
  const warn = watchWarnings()
  activateCore({ storeSwarm0Url: 'http://127.0.0.1:47801' })
  const swarmLookup = vi.fn().mockResolvedValueOnce({ endpoints: [] })
  swarmLookup.mockRejectedValueOnce(new ServiceError('ERR_TIMEOUT', 'silent'))

  const { resolveStoreForDid, resolveStoreForSession } = createStoreRoutes({ swarmLookup })
  expect(await resolveStoreForDid('did:vq:ab')).toBe('http://127.0.0.1:47801')
  expect(warn).not.toHaveBeenCalled()
  expect(await resolveStoreForSession(new Uint8Array([1]))).toBe('http://127.0.0.1:47801')
  expect(warn).toHaveBeenCalledOnce()
})

it.each([
  [new ServiceError('ERR_WRONG_SHARD', ''), ['old', 'new']],
  [new ServiceError('ERR_TIMEOUT', ''), ['old', 'new']],
  [new ServiceError('ERR_BAD_REQUEST', ''), ['old']],
  [new Error('ERR_NETWORK'), ['old']],
])('asks a store anew only where another may answer: %s', async (error, asked) => {
  const call = vi.fn().mockRejectedValue(error)
  let base = 'old'
  const invalidate = async () => {
    base = 'new'
  }
  await expect(withRouteSelfHeal(invalidate, async () => base, call)).rejects.toBe(error)
  expect(call.mock.calls.flat()).toEqual(asked)
})
