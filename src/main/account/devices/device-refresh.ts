import type { AppCore, AppLifecyclePort } from '@quorl/app-core/api'
import type { DeviceSessionManager } from '@quorl/app-core/domains/identity/device'

const HOUR_MS = 3_600_000
const DAY_MS = 24 * HOUR_MS

export interface DeviceRefreshPorts {
  readonly device: Pick<DeviceSessionManager, 'refreshDeviceActive'>
  readonly serverTimeNow: () => number
  /** The network is left alone until this has settled. */
  readonly firstScreen?: Promise<void>
}

/**
 * Tells the store that the device is in use, and rotates its signed prekey in time: at the start of
 * the account's core and daily from then on, as a program may stay open for weeks.
 */
export function refreshDeviceDaily(
  core: Pick<AppCore, 'addDisposer' | 'on' | 'onLifecycleChange' | 'state'>,
  lifecycle: AppLifecyclePort | undefined,
  { device, serverTimeNow, firstScreen }: DeviceRefreshPorts,
): void {
  let last = Number.NEGATIVE_INFINITY

  async function refreshIfDue(): Promise<void> {
    await firstScreen
    const now = serverTimeNow()
    // The clock may have been corrected backwards since.
    if (core.state !== 'started' || Math.abs(now - last) < DAY_MS) return
    last = now
    // A machine that has just woken up may have no network yet.
    if (!(await device.refreshDeviceActive())) last -= DAY_MS - HOUR_MS
  }

  const refresh = () => void refreshIfDue()
  const timer = setInterval(refresh, HOUR_MS)
  core.addDisposer('device.refresh.timer', () => clearInterval(timer))
  core.addDisposer('device.refresh', core.on('started', refresh))
  if (!lifecycle) return
  // The timer stands still while the machine sleeps.
  core.onLifecycleChange((state) => {
    if (state === 'active') refresh()
  })
}
