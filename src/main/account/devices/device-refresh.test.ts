/*
 * Runs the daily refresh on a fake clock with an offline core and counts how often the device is
 * refreshed before, during and after the core's run.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { offlineCore } from '../../../../test/headless/offline-core.ts'
import { refreshDeviceDaily } from './device-refresh.ts'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

it('refreshes the device every day, though nobody looks at the program', async () => {
  const refreshDeviceActive = vi.fn(async () => true)
  const core = offlineCore()
  refreshDeviceDaily(core, undefined, {
    device: { refreshDeviceActive },
    serverTimeNow: Date.now,
  })
  // The hourly timer fires here already, but a core that has not started makes it return.
  await vi.advanceTimersByTimeAsync(3_600_000)
  expect(refreshDeviceActive).not.toHaveBeenCalled()

  core.start()
  await vi.advanceTimersByTimeAsync(21 * 24 * 3_600_000)
  // One call at the start and one for each of the 21 days.
  expect(refreshDeviceActive).toHaveBeenCalledTimes(22)

  await core.stop()
  await vi.advanceTimersByTimeAsync(2 * 24 * 3_600_000)
  expect(refreshDeviceActive).toHaveBeenCalledTimes(22)
})

it('tries again within the next hours where the store could not be told', async () => {
  let isOnline = false
  const refreshDeviceActive = vi.fn(async () => isOnline)
  const core = offlineCore()
  refreshDeviceDaily(core, undefined, {
    device: { refreshDeviceActive },
    serverTimeNow: Date.now,
  })
  core.start()
  await vi.advanceTimersByTimeAsync(60_000)
  isOnline = true
  // The refusal set the last time back by 23 hours, so the next hourly tick is due; after its
  // success the later two are not.
  await vi.advanceTimersByTimeAsync(3 * 3_600_000)
  expect(refreshDeviceActive).toHaveBeenCalledTimes(2)
  await core.stop()
})
