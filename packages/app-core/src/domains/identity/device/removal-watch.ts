/*
 * Finds out whether this device or its account has been revoked elsewhere, and signs out through
 * the installed bindings if so. The timer, the return to the foreground, certain service errors
 * and other callers all ask through one entry, which runs one check at a time for the installed
 * bindings and lets later callers share its promise. A check compares the binding before and after
 * its questions, because somebody may sign in or out during the wait. While a call is on, the
 * sign-out is put off, and the end of the call starts a fresh check. Without installed bindings a
 * request resolves at once.
 */
import { messageOf } from '../../../lib/index.ts'
import type { DeviceRegistrationState } from './manager.ts'

const DEVICE_CHECK_INTERVAL_MS = 60_000
/**
 * One gap for both error codes together, so a burst of failing requests leads to one check.
 */
const GRANT_INVALID_MIN_GAP_MS = 10_000
/**
 * Counts the passes after the first: with 3, one check makes at most four, even if the binding
 * keeps changing under it.
 */
const MAX_FOLLOW_UPS = 3

/** Whose device is looked at. The generation rises whenever somebody signs in or out. */
export interface DeviceBinding {
  readonly did: string
  readonly deviceId: string
  readonly gen: number
}

export type CheckReason =
  | 'foreground'
  | 'tick'
  | 'call-ended'
  | 'grant-invalid'
  | 'did-revoked'
  | 'relay-start'
  | 'send-failed'

export interface DeviceRemovalBindings<Outcome extends string = string> {
  currentBinding(): Promise<DeviceBinding | null>
  queryState(binding: DeviceBinding): Promise<DeviceRegistrationState>
  retryPublish(binding: DeviceBinding): void
  accountRevoked(binding: DeviceBinding): Promise<boolean>
  inCall(): boolean
  subscribeCall(listener: () => void): () => void
  /** Both answer "stale" when another account is signed in by now. */
  signOutRemoved(binding: DeviceBinding): Promise<Outcome>
  signOutRevoked(binding: DeviceBinding): Promise<string>
  onRemoved(outcome: Outcome): void
  onAccountRevoked(): void
}

export interface DeviceRemovalWatchPorts {
  serverTimeNow(): number
  setServiceErrorObserver(observer: ((code: string) => void) | undefined): void
}

/**
 * A null binding matches nothing. Because the generation counts too, signing out and back in to
 * the same account gives a different binding, while a difference in letter case does not.
 */
const isSameBinding = (a: DeviceBinding | null, b: DeviceBinding): boolean =>
  a?.gen === b.gen &&
  a.did.toLowerCase() === b.did.toLowerCase() &&
  a.deviceId.toLowerCase() === b.deviceId.toLowerCase()

export type DeviceRemovalWatch = ReturnType<typeof createDeviceRemovalWatch>

/** Notices that the device was removed or its account revoked elsewhere, and signs out here. */
export function createDeviceRemovalWatch(ports: DeviceRemovalWatchPorts) {
  let bindings: DeviceRemovalBindings | undefined
  let running: { reason: CheckReason; done: Promise<void> } | undefined
  let followUp: CheckReason | undefined
  let stopWaiting: (() => void) | undefined
  let ticker: ReturnType<typeof setInterval> | undefined
  let lastErrorCheck = Number.NEGATIVE_INFINITY

  function waitForCallEnd(from: DeviceRemovalBindings): void {
    // Several checks may end up waiting for the same call; the assignment keeps them to a single
    // subscription.
    stopWaiting ??= from.subscribeCall(() => {
      if (from.inCall()) return
      // Unsubscribes before asking again. If stopWaiting were still set, a check that runs into
      // another call could not subscribe anew.
      stopWaiting?.()
      stopWaiting = undefined
      void requestDeviceCheck('call-ended')
    })
  }

  /** Answers the binding that took this one's place meanwhile, or null when all is said. */
  async function pass(
    from: DeviceRemovalBindings,
    binding: DeviceBinding,
    reason: CheckReason,
  ): Promise<DeviceBinding | null> {
    // The timed check asks about the device alone; every other reason asks about the account
    // first.
    if (reason !== 'tick') {
      const revoked = await from.accountRevoked(binding)
      const now = await from.currentBinding()
      // The answer belongs to the old binding, so nothing may be done with it now. The new binding
      // goes back to the loop in check, and null ends that loop.
      if (!isSameBinding(now, binding)) return now
      if (revoked) {
        if (from.inCall()) {
          console.log('[device-removal] account revoked — waiting for the call to end')
          waitForCallEnd(from)
          return null
        }
        console.warn(
          `[device-removal] account revoked elsewhere (${reason}) → clearing it from this phone`,
        )
        if ((await from.signOutRevoked(binding)) !== 'stale') from.onAccountRevoked()
        return null
      }
    }

    const state = await from.queryState(binding)
    const now = await from.currentBinding()
    // The same comparison again, as the state query was another wait. It has to stand before
    // retryPublish and the sign-out, which would otherwise act for an account no longer in use.
    if (!isSameBinding(now, binding)) return now
    if (state === 'pending') from.retryPublish(binding)
    if (state !== 'revoked' && state !== 'evicted') return null
    if (from.inCall()) {
      console.log(`[device-removal] device ${state} — waiting for the call to end`)
      waitForCallEnd(from)
      return null
    }
    console.warn(`[device-removal] device ${state} (${reason}) → signing out`)
    const outcome = await from.signOutRemoved(binding)
    if (outcome !== 'stale') from.onRemoved(outcome)
    return null
  }

  async function check(from: DeviceRemovalBindings, reason: CheckReason): Promise<void> {
    try {
      let binding = await from.currentBinding()
      for (let passes = 0; binding && passes <= MAX_FOLLOW_UPS; passes++) {
        binding = await pass(from, binding, reason)
      }
    } catch (error) {
      console.warn('[device-removal] check failed:', messageOf(error))
    }
  }

  async function run(from: DeviceRemovalBindings, reason: CheckReason): Promise<void> {
    await check(from, reason)
    // With other bindings installed meanwhile, running and followUp may already belong to them, so
    // a late check must not clear them.
    if (bindings !== from) return
    running = undefined
    const next = followUp
    followUp = undefined
    if (next) void requestDeviceCheck(next)
  }

  /** Completes with the check that runs by then, and never fails. */
  function requestDeviceCheck(reason: CheckReason): Promise<void> {
    if (!bindings) return Promise.resolve()
    if (running) {
      // Only the timed check leaves out the account, so only behind it is there more to ask.
      if (running.reason === 'tick' && reason !== 'tick') followUp = reason
      return running.done
    }
    // run works synchronously up to its first await, so the flight is entered as running
    // beforehand. A request made in that stretch then finds it and starts no second check; the
    // resolved promise only fills the field until the real one is there.
    const flight = { reason, done: Promise.resolve() }
    running = flight
    flight.done = run(bindings, reason)
    return flight.done
  }

  function noteServiceError(code: string): void {
    if (code !== 'ERR_GRANT_INVALID' && code !== 'ERR_DID_REVOKED') return
    const now = ports.serverTimeNow()
    // The absolute value matters when the clock is set back: from 100000 to 40000 the distance is
    // 60000 and the check goes ahead, where a plain difference of -60000 would block checks until
    // the clock caught up. The initial negative infinity lets the first error through.
    if (Math.abs(now - lastErrorCheck) < GRANT_INVALID_MIN_GAP_MS) return
    lastErrorCheck = now
    void requestDeviceCheck(code === 'ERR_DID_REVOKED' ? 'did-revoked' : 'grant-invalid')
  }

  function stopTicking(): void {
    clearInterval(ticker)
    ticker = undefined
  }

  function forget(): void {
    // Drops the record of a check without cancelling it; the check goes on with the bindings that
    // it was given.
    running = undefined
    followUp = undefined
    stopWaiting?.()
    stopWaiting = undefined
    lastErrorCheck = Number.NEGATIVE_INFINITY
  }

  return {
    requestDeviceCheck,
    noteServiceError,

    /** Answers how to end it, which does nothing once others are installed. */
    installDeviceRemovalWatch(next: DeviceRemovalBindings): () => void {
      forget()
      bindings = next
      ports.setServiceErrorObserver(noteServiceError)
      return () => {
        if (bindings !== next) return
        ports.setServiceErrorObserver(undefined)
        bindings = undefined
        forget()
        stopTicking()
      }
    },

    setAppForeground(active: boolean): void {
      if (!active) {
        stopTicking()
        return
      }
      void requestDeviceCheck('foreground')
      // The first tick comes only after a full interval, hence the direct request before it.
      // Repeated calls with true keep the one timer.
      ticker ??= setInterval(() => void requestDeviceCheck('tick'), DEVICE_CHECK_INTERVAL_MS)
    },
  }
}
