/*
 * Turns window, power and network notices into one app state and a stream of system events. Window
 * and power changes set flags and then recompute the state from scratch, and listeners hear it
 * when it differs from the last one. The network has no notice of its own here, so it is sampled
 * on a timer and after a resume, and compared with the last good sample. Quitting silences further
 * changes, and `dispose` detaches everything and refuses new subscribers.
 */
import type { AppLifecyclePort, AppState } from '@quorl/app-core/api'
import { createListeners, messageOf } from '@quorl/app-core/lib'
import { CodeError } from '../lib/index.ts'

/** What the shell's objects are asked for: nothing but their notices. */
export interface Emitter<Event extends string> {
  /**
   * `off` needs the very function that was given to `on`, which is why the handlers below are
   * named and kept.
   */
  on(event: Event, listener: () => void): unknown
  off(event: Event, listener: () => void): unknown
}

/**
 * One list serves both attaching and detaching, so the two cannot drift apart. `closed` is apart
 * because it detaches the window instead of just updating.
 */
const WINDOW_EVENTS = ['show', 'hide', 'minimize', 'restore', 'focus', 'blur'] as const

export interface LifecycleWindow extends Emitter<(typeof WINDOW_EVENTS)[number] | 'closed'> {
  readonly destroyed: boolean
  readonly visible: boolean
  readonly minimized: boolean
  readonly focused: boolean
}

export interface NetworkSample {
  readonly onlineHint: boolean
  /** The addresses of all interfaces as one text: a VPN or another Wi-Fi may leave the hint as it is. */
  readonly interfaces: string
}

export type SystemLifecycleEvent =
  | { readonly type: 'network'; readonly onlineHint: boolean; readonly interfacesChanged: boolean }
  | { readonly type: 'suspend' | 'resume' | 'quit' }

export type DesktopLifecycle = ReturnType<typeof createDesktopLifecycle>

/**
 * Both listener lists get this handler, so a listener's error ends up as a warning.
 */
const onFailure = (error: unknown) =>
  console.warn('[desktop-lifecycle] listener_failed', { message: messageOf(error) })

/** Nothing where the system does not say: the program goes on without it. */
function sampleOf(readNetwork: () => NetworkSample): NetworkSample | undefined {
  try {
    return readNetwork()
  } catch (error) {
    console.warn('[desktop-lifecycle] network_sample_failed', { message: messageOf(error) })
  }
}

/** Whether the user is here, and what the system does meanwhile. */
export function createDesktopLifecycle(
  power: Emitter<'suspend' | 'resume'>,
  readNetwork: () => NetworkSample,
  intervalMs = 2000,
) {
  const stateListeners = createListeners<[state: AppState]>(onFailure)
  const eventListeners = createListeners<[event: SystemLifecycleEvent]>(onFailure)
  // Each attached window with the function that detaches it.
  const windows = new Map<LifecycleWindow, () => void>()
  let state: AppState = 'background'
  // The baseline for later comparison. It is undefined if the first reading failed.
  let network = sampleOf(readNetwork)
  let sleeping = false
  let quitting = false
  let disposed = false

  // Sleep and quit outweigh any window. Focus counts just for a window that can be seen: one
  // visible without focus and one focused but minimized give "inactive".
  function currentState(): AppState {
    const seen = [...windows.keys()].filter(
      ({ destroyed, visible, minimized }) => !destroyed && visible && !minimized,
    )
    if (sleeping || quitting || seen.length === 0) return 'background'
    return seen.some(({ focused }) => focused) ? 'active' : 'inactive'
  }

  function update(): void {
    const next = currentState()
    if (next === state) return
    // Stored before the listeners run, so one that asks for the state gets the new value.
    state = next
    stateListeners.emit(next)
  }

  function sampleNetwork(): void {
    if (disposed || quitting) return
    const sample = sampleOf(readNetwork)
    // A failed reading keeps the last good sample, so the next success is compared with that and
    // not reported as new without reason.
    if (!sample) return
    const { onlineHint, interfaces } = sample
    // With no earlier sample both comparisons differ, so the first success is reported with
    // `interfacesChanged` true.
    const interfacesChanged = interfaces !== network?.interfaces
    if (onlineHint === network?.onlineHint && !interfacesChanged) return
    network = sample
    eventListeners.emit({ type: 'network', onlineHint, interfacesChanged })
  }

  function onSuspend(): void {
    if (disposed || quitting || sleeping) return
    // The flag must be set before `update`, which reads it. Listeners thus hear "background"
    // before the suspend event.
    sleeping = true
    update()
    eventListeners.emit({ type: 'suspend' })
  }

  function onResume(): void {
    // Unlike `onSuspend` this does not ask for the flag, so a resume without a suspend is passed
    // on too.
    if (disposed || quitting) return
    sleeping = false
    update()
    eventListeners.emit({ type: 'resume' })
    // The machine may wake in another network; this avoids waiting for the next tick.
    sampleNetwork()
  }

  function assertUsable(): void {
    if (disposed) throw new CodeError('ERR_DESKTOP_LIFECYCLE_DISPOSED')
  }

  power.on('suspend', onSuspend)
  power.on('resume', onResume)
  // `unref` keeps this timer from holding the process open by itself.
  const timer = setInterval(sampleNetwork, intervalMs).unref()

  return {
    lifecycle: {
      state: () => state,
      onChange(listener: (state: AppState) => void): () => void {
        assertUsable()
        return stateListeners.add(listener)
      },
    } satisfies AppLifecyclePort,

    systemLifecycle: {
      onEvent(listener: (event: SystemLifecycleEvent) => void): () => void {
        assertUsable()
        return eventListeners.add(listener)
      },
    },

    /** Answers how to detach the window, which its closing does as well. */
    attachWindow(window: LifecycleWindow): () => void {
      assertUsable()
      const known = windows.get(window)
      if (known) return known
      function detach(): void {
        // The first call removes the entry and does the work; later calls, such as one after the
        // closing, end here.
        if (!windows.delete(window)) return
        for (const event of WINDOW_EVENTS) window.off(event, update)
        window.off('closed', detach)
        update()
      }
      windows.set(window, detach)
      for (const event of WINDOW_EVENTS) window.on(event, update)
      window.on('closed', detach)
      // The window may be visible already, in which case no event would tell of it.
      update()
      return detach
    },

    beginQuit(): void {
      if (disposed || quitting) return
      // From now on `currentState` answers "background" whatever the windows do, so closing them
      // during the quit emits no more states.
      quitting = true
      update()
      eventListeners.emit({ type: 'quit' })
    },

    dispose(): void {
      if (disposed) return
      disposed = true
      clearInterval(timer)
      power.off('suspend', onSuspend)
      power.off('resume', onResume)
      stateListeners.clear()
      eventListeners.clear()
      // The listeners were cleared first, so the change to "background" from detaching is not
      // heard. The values are copied because each call deletes from the map.
      for (const detach of [...windows.values()]) detach()
    },
  }
}
