import { eventMask } from 'x11'
import type { Picture } from '../api.ts'
import { type Adoption, HIDDEN, type NativeWindow, type WindowLook } from '../native-window.ts'
import type { Bus } from './bus.ts'
import type { Atom, Box, Display } from './display.ts'
import { managedWindowOf, untilManaged } from './managed-windows.ts'
import { createPointerMoves } from './pointer-moves.ts'
import { watchScreenLock } from './screen-lock.ts'

const ICONIC = 3
const BY_USER = 2

const POSITION = 1
const MIN_SIZE = 16
const GRAVITY = 512
/** A position names the place of the page, not that of a frame around it. */
const STATIC_GRAVITY = 10

type Sizes = Pick<WindowLook, 'width' | 'height' | 'minWidth' | 'minHeight'>

const MAXIMIZED = ['_NET_WM_STATE_MAXIMIZED_HORZ', '_NET_WM_STATE_MAXIMIZED_VERT'] as const

/** Width and height, then the pixels as alpha, red, green and blue. */
function iconWords({ width, height, pixels }: Picture): number[] {
  const words = [width, height]
  for (let at = 0; at < pixels.length; at += 4) {
    const [red, green, blue, alpha] = pixels.subarray(at, at + 4)
    words.push(((alpha << 24) | (red << 16) | (green << 8) | blue) >>> 0)
  }
  return words
}

/** The look's sizes in pixels of the screen. None is larger than what the desktop's panels leave. */
async function sizesOf(display: Display, { look, scale }: Adoption): Promise<Sizes> {
  const [factor, [, , width = Infinity, height = Infinity]] = await Promise.all([
    scale,
    display.read(display.root, '_NET_WORKAREA'),
  ])
  const within = (length: number, room: number) => Math.min(Math.round(length * factor), room)
  return {
    width: within(look.width, width),
    height: within(look.height, height),
    minWidth: within(look.minWidth, width),
    minHeight: within(look.minHeight, height),
  }
}

/** The box, moved and made smaller as far as it takes to lie within the area. */
function fitted(box: Box, area: Box): Box {
  const [width, height] = [Math.min(box.width, area.width), Math.min(box.height, area.height)]
  const within = (place: number, from: number, room: number) =>
    Math.max(from, Math.min(place, from + room))
  return {
    x: within(box.x, area.x, area.width - width),
    y: within(box.y, area.y, area.height - height),
    width,
    height,
  }
}

/**
 * The engine shows its window at once, in its own size and frame. It is hidden as soon as the window
 * manager has it, and gets the program's look when it is shown.
 */
export async function adoptWindow(
  display: Display,
  bus: Bus,
  program: { readonly id: string; readonly name: string },
  adoption: Adoption,
): Promise<NativeWindow> {
  const { pid, look, onState, signal } = adoption
  const { x, root, atoms, read, write, request } = display
  const window = await managedWindowOf(display, pid, signal)
  const icon = look.icon && iconWords(look.icon)
  /** Where it is while it doesn't fill the screen. The manager chooses its first place. */
  let box: Box | undefined
  /** Turns false before the manager lets go, which takes the window's states off one by one. */
  let isShown = false
  let state = HIDDEN
  let hasFrame = look.frame
  let isCalled = false
  /** Whether the engine takes it to be minimised: on another desktop, only some managers do. */
  let isVeiled = false

  const writeFrame = () =>
    write(window, '_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', [2, 0, hasFrame ? 1 : 0, 0, 0])

  /** A manager drops a request to show a window that it hasn't let go of yet, so this waits. */
  async function withdraw(): Promise<void> {
    x.UnmapWindow(window)
    // A minimised window is unmapped already: its manager hears of it by this notice alone.
    x.SendEvent(root, 0, eventMask.SubstructureNotify | eventMask.SubstructureRedirect, {
      name: 'UnmapNotify',
      event: root,
      wid: window,
    })
    await untilManaged(display, window, false, signal)
    x.UnmapWindow(window) // a manager that was about to show it may have done so first
  }

  /** What the window manager reads when the window appears. */
  function dress(): void {
    // One that has filled the screen would otherwise take that for its own size.
    if (box) x.ConfigureWindow(window, box)
    const hints = new Array<number>(18).fill(0)
    hints[0] = MIN_SIZE | GRAVITY | (box ? POSITION : 0)
    hints[1] = box?.x ?? 0
    hints[2] = box?.y ?? 0
    hints[5] = sizes.minWidth
    hints[6] = sizes.minHeight
    hints[17] = STATIC_GRAVITY
    write(window, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', hints)
    if (!hasFrame) writeFrame()
    if (icon) write(window, '_NET_WM_ICON', 'CARDINAL', icon)
    const names = Buffer.from(`${program.id}\0${program.name}\0`)
    x.ChangeProperty(0, window, atoms.WM_CLASS, atoms.STRING, 8, names)
    // The manager forgot these when the window was hidden.
    const kept: Atom[] = [
      ...(state.maximized ? MAXIMIZED : []),
      ...(state.fullScreen ? (['_NET_WM_STATE_FULLSCREEN'] as const) : []),
    ]
    const words = kept.map((name) => atoms[name])
    write(window, '_NET_WM_STATE', 'ATOM', words)
  }

  /** The engine puts one of its own there whenever the page's changes. */
  async function keepIcon(): Promise<void> {
    const words = await read(window, '_NET_WM_ICON')
    if (icon && words.some((word, index) => word !== icon[index])) {
      write(window, '_NET_WM_ICON', 'CARDINAL', icon)
    }
  }

  async function refresh(): Promise<void> {
    const [managed, [shown], states, [active]] = await Promise.all([
      read(root, '_NET_CLIENT_LIST'),
      read(window, 'WM_STATE'),
      read(window, '_NET_WM_STATE'),
      read(root, '_NET_ACTIVE_WINDOW'),
    ])
    const visible = isShown && managed.includes(window)
    const minimized = visible && shown === ICONIC
    const has = (name: Atom) => states.includes(atoms[name])
    const wasMaximized = state.maximized
    const wasVeiled = isVeiled
    isVeiled = has('_NET_WM_STATE_HIDDEN')
    state = {
      visible,
      minimized,
      // Hidden, it keeps what it will have when it is shown again.
      maximized: visible ? MAXIMIZED.every(has) : state.maximized,
      fullScreen: visible ? has('_NET_WM_STATE_FULLSCREEN') : state.fullScreen,
      focused: visible && !minimized && !isLocked() && active === window,
    }
    onState(state)
    // The pointer may have stopped by now.
    if (wasMaximized && !state.maximized) move()
    // In full screen, the engine does not notice that it is back, and draws nothing.
    const isBack = wasVeiled && !isVeiled && visible
    if (isBack && state.fullScreen) changeState(false, '_NET_WM_STATE_FULLSCREEN')
    if (state.focused) isCalled = false
    else if (isCalled && has('_NET_WM_STATE_DEMANDS_ATTENTION')) await goToDesktop()
  }

  /**
   * Before it fills the screen or is hidden: afterwards, most managers don't tell. Answers where it
   * is now, filling the screen or not.
   */
  async function keepBox(): Promise<Box> {
    await refresh()
    const now = await display.boxOf(window)
    if (isShown) box = box && (state.maximized || state.fullScreen) ? fitted(box, now) : now
    return now
  }

  const changeState = (add: boolean, first: Atom, second?: Atom) =>
    request(window, '_NET_WM_STATE', [
      add ? 1 : 0,
      atoms[first],
      second ? atoms[second] : 0,
      BY_USER,
      0,
    ])

  async function setMaximized(value: boolean): Promise<void> {
    await keepBox()
    changeState(value, ...MAXIMIZED)
  }

  const activate = () => request(window, '_NET_ACTIVE_WINDOW', [BY_USER, 0, 0, 0, 0])

  /** Some managers only mark a window that is called from another desktop. */
  async function goToDesktop(): Promise<void> {
    isCalled = false
    const [desktop] = await read(window, '_NET_WM_DESKTOP')
    request(root, '_NET_CURRENT_DESKTOP', [desktop, 0])
    activate()
  }

  await withdraw()
  let screen = await display.boxOf(root)
  const sizes = await sizesOf(display, adoption)
  x.ConfigureWindow(window, { width: sizes.width, height: sizes.height })
  x.ChangeWindowAttributes(window, {
    eventMask: eventMask.PropertyChange | eventMask.FocusChange,
  })
  const watched = [atoms.WM_STATE, atoms._NET_ACTIVE_WINDOW, atoms._NET_WM_STATE]
  const stopWatching = display.onProperty((owner, property) => {
    if (owner !== window && owner !== root) return
    // Either fails once the window is gone.
    if (property === atoms._NET_WM_ICON) keepIcon().catch(() => {})
    else if (watched.includes(property)) refresh().catch(() => {})
  })
  signal.addEventListener('abort', stopWatching)
  const isLocked = watchScreenLock(display, bus, window, signal, () => {
    refresh().catch(() => {})
  })

  const { press, move, release } = createPointerMoves(display, window, sizes, {
    is: () => state.maximized,
    end: () => changeState(false, ...MAXIMIZED),
  })

  return {
    id: `${window}`,
    async show() {
      if (isShown) return x.MapWindow(window)
      const before = screen
      screen = await display.boxOf(root)
      // Nobody else looks after a window that says where it belongs.
      const isSmaller = screen.width < before.width || screen.height < before.height
      if (box && isSmaller) box = fitted(box, screen)
      dress()
      x.MapWindow(window)
      await untilManaged(display, window, true, signal)
      isShown = true
      box ??= await display.boxOf(window)
      activate() // a manager does not always give it to a window that it has seen before
      await refresh()
    },
    async hide() {
      if (!isShown) return
      const { width, height } = await keepBox()
      isShown = false
      const now = await display.boxOf(root)
      // A monitor that has come since may go again before the window comes back.
      if (now.width > screen.width || now.height > screen.height) screen = now
      await withdraw()
      // Some managers give it its own size back as they let go of it.
      const left = await display.boxOf(window)
      if (left.width !== width || left.height !== height) box = left
      await refresh()
    },
    minimize: () => request(window, 'WM_CHANGE_STATE', [ICONIC, 0, 0, 0, 0]),
    restore: () => x.MapWindow(window),
    setMaximized,
    async setFullScreen(value) {
      await keepBox()
      changeState(value, '_NET_WM_STATE_FULLSCREEN')
    },
    focus() {
      isCalled = !state.focused
      activate()
    },
    addFrame() {
      hasFrame = true
      writeFrame()
    },
    handle(note) {
      if (note.kind === 'press') {
        if (!state.fullScreen && (!state.maximized || note.edge === '')) press(note.edge)
      } else if (note.kind === 'double-press') {
        release()
        return setMaximized(!state.maximized)
      } else if (note.kind === 'move') move()
      else release()
    },
  }
}
