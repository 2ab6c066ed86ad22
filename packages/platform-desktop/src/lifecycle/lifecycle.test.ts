/*
 * Drives the desktop lifecycle with plain event emitters in place of the system and the windows,
 * and with fake timers in place of waiting. `setUp` gathers states and events in one list, so the
 * tests can check the order between the two kinds as well as their content. Network changes are
 * made by altering what the next sample returns, and are heard at the next tick or on resume.
 */
import { EventEmitter } from 'node:events'
import { beforeEach, expect, it, vi } from 'vitest'
import { createDesktopLifecycle } from './index.ts'

/**
 * The network that `setUp` starts from; `moveTo` applies its changes to this one, not to the
 * network of the moment.
 */
const HOME = { onlineHint: true, interfaces: 'wlan0:IPv4:192.168.1.2' }

// The returned function runs after each test and restores the real timers.
beforeEach(() => {
  vi.useFakeTimers()
  return () => vi.useRealTimers()
})

/**
 * The flags are copied onto the emitter itself, so `change` must write them there. It does so
 * before emitting, because the listener reads them during the event.
 */
function createWindow() {
  const events = new EventEmitter()
  const state = { destroyed: false, visible: false, minimized: false, focused: false }
  return Object.assign(events, state, {
    change(event: string, changes: Partial<typeof state>) {
      Object.assign(events, changes)
      events.emit(event)
    },
  })
}

/** What the program hears, in order: states as texts, events as records. */
function setUp() {
  const power = new EventEmitter()
  let network = HOME
  const desktop = createDesktopLifecycle(power, () => network)
  const heard: unknown[] = []
  desktop.lifecycle.onChange((state) => heard.push(state))
  // This listener throws on each event and is added before the recording one, so every event heard
  // below also shows that one failure does not silence the others.
  desktop.systemLifecycle.onEvent(() => {
    throw new Error('ERR_LISTENER')
  })
  desktop.systemLifecycle.onEvent((event) => heard.push(event))
  const window = createWindow()
  const detach = desktop.attachWindow(window)
  const moveTo = (changes: Partial<typeof HOME>) => {
    network = { ...HOME, ...changes }
  }
  return { desktop, power, heard, window, detach, moveTo }
}

it('tells by the windows whether the user is here', () => {
  const { desktop, heard, window, detach } = setUp()
  expect(desktop.lifecycle.state()).toBe('background')
  window.change('show', { visible: true })
  window.change('focus', { focused: true })
  // Still active, so this adds nothing to what is heard.
  window.change('focus', {})
  window.change('minimize', { minimized: true })
  // The window kept its focus flag while minimized, so it goes straight back to active.
  window.change('restore', { minimized: false })
  window.change('blur', { focused: false })
  expect(heard).toEqual(['inactive', 'active', 'background', 'active', 'inactive'])

  // Attaching a known window adds no second set of listeners and answers the same function.
  expect(desktop.attachWindow(window)).toBe(detach)
  window.change('closed', { destroyed: true })
  // The closing has detached the window already; a second call must change nothing.
  detach()
  expect(heard.slice(5)).toEqual(['background'])
  expect(window.eventNames()).toEqual([])
})

it('notices another network, even behind the same hint', () => {
  const { heard, moveTo } = setUp()
  // The tick at 2000 ms finds the same network and stays silent. The tick at 4000 reports the new
  // addresses, the one at 6000 is silent again, and the one at 8000 reports the hint alone.
  vi.advanceTimersByTime(2000)
  moveTo({ interfaces: 'tun0:IPv4:10.0.0.2' })
  vi.advanceTimersByTime(4000)
  moveTo({ interfaces: 'tun0:IPv4:10.0.0.2', onlineHint: false })
  vi.advanceTimersByTime(2000)
  expect(heard).toEqual([
    { type: 'network', onlineHint: true, interfacesChanged: true },
    { type: 'network', onlineHint: false, interfacesChanged: false },
  ])
})

it('starts and goes on where the system does not tell its addresses', () => {
  // The first throw is used up by the sample taken at creation, so the lifecycle starts without a
  // known network.
  const readNetwork = vi.fn(() => HOME).mockThrowOnce(new Error('EPERM'))
  const desktop = createDesktopLifecycle(new EventEmitter(), readNetwork)
  const heard: unknown[] = []
  desktop.systemLifecycle.onEvent((event) => heard.push(event))
  readNetwork.mockThrowOnce(new Error('EPERM'))
  vi.advanceTimersByTime(2000)
  expect(heard).toEqual([])
  // The tick at 4000 ms is the first to succeed and counts as a change; the one at 6000 finds the
  // same and is silent.
  vi.advanceTimersByTime(4000)
  expect(heard).toEqual([{ type: 'network', onlineHint: true, interfacesChanged: true }])
})

it('follows the system to sleep and back', () => {
  const { power, heard, window, moveTo } = setUp()
  window.change('focus', { visible: true, focused: true })
  power.emit('suspend')
  // A repeated suspend is ignored.
  power.emit('suspend')
  moveTo({ interfaces: '' })
  // No timer is advanced here: resuming takes a sample at once. The state comes before the event
  // in both directions.
  power.emit('resume')
  expect(heard).toEqual([
    'active',
    'background',
    { type: 'suspend' },
    'active',
    { type: 'resume' },
    { type: 'network', onlineHint: true, interfacesChanged: true },
  ])
})

it('is silent once the quit has begun', () => {
  const { desktop, power, heard, window, moveTo } = setUp()
  window.change('show', { visible: true })
  desktop.beginQuit()
  desktop.beginQuit()
  // Neither the changed network nor the resume may be heard after the quit event.
  moveTo({ interfaces: '' })
  vi.advanceTimersByTime(2000)
  power.emit('resume')
  expect(heard).toEqual(['inactive', 'background', { type: 'quit' }])
})

it('lets go of everything at the end', () => {
  const { desktop, power, heard, window } = setUp()
  desktop.dispose()
  // After the disposal even a quit is not announced.
  desktop.beginQuit()
  expect([heard, window.eventNames(), power.eventNames()]).toEqual([[], [], []])
  // The sampling interval must be gone too.
  expect(vi.getTimerCount()).toBe(0)
  for (const call of [
    () => desktop.lifecycle.onChange(() => {}),
    () => desktop.systemLifecycle.onEvent(() => {}),
    () => desktop.attachWindow(window),
  ]) {
    // New subscriptions and windows are refused, since nothing would ever serve them.
    expect(call).toThrow('ERR_DESKTOP_LIFECYCLE_DISPOSED')
  }
})
