import { eventMask } from 'x11'
import type { Picture } from '../api.ts'
import type { NativeWindow, WindowLook, WindowState } from '../native-window.ts'
import type { Atom, Display } from './display.ts'
import { createPointerMoves } from './pointer-moves.ts'

const NORMAL = 1
const ICONIC = 3
const BY_USER = 2

const POSITION = 1
const MIN_SIZE = 16
const GRAVITY = 512
/** A position names the place of the page, not that of a frame around it. */
const STATIC_GRAVITY = 10

const MAXIMIZED = ['_NET_WM_STATE_MAXIMIZED_HORZ', '_NET_WM_STATE_MAXIMIZED_VERT'] as const

/** The first window of the process that a person could see. */
function appearance({ onEvent, read }: Display, pid: number): Promise<number> {
  const { promise, resolve } = Promise.withResolvers<number>()
  const stop = onEvent(({ name, wid, overrideRedirect }) => {
    if (overrideRedirect || (name !== 'ReparentNotify' && name !== 'MapNotify')) return
    read(wid, '_NET_WM_PID')
      .then(([owner]) => owner === pid && resolve(wid))
      .catch(() => {}) // it was gone again
  })
  return promise.finally(stop)
}

/** Width and height, then the pixels as alpha, red, green and blue. */
function iconWords({ width, height, pixels }: Picture): number[] {
  const words = [width, height]
  for (let at = 0; at < pixels.length; at += 4) {
    const [red, green, blue, alpha] = pixels.subarray(at, at + 4)
    words.push(((alpha << 24) | (red << 16) | (green << 8) | blue) >>> 0)
  }
  return words
}

export async function adoptWindow(
  display: Display,
  program: { readonly id: string; readonly name: string },
  pid: number,
  look: WindowLook,
  onState: (state: WindowState) => void,
): Promise<NativeWindow> {
  const { x, root, atoms, read, write, request, ask } = display
  const window = await appearance(display, pid)
  const icon = look.icon && iconWords(look.icon)
  let place: { x: number; y: number } | undefined
  let isWanted = false
  let state: WindowState = {
    visible: false,
    minimized: false,
    maximized: false,
    fullScreen: false,
    focused: false,
  }

  function withdraw(): void {
    x.UnmapWindow(window)
    x.SendEvent(root, 0, eventMask.SubstructureNotify | eventMask.SubstructureRedirect, {
      name: 'UnmapNotify',
      event: root,
      wid: window,
    })
  }

  /** What the window manager reads when the window appears. */
  function dress(): void {
    const hints = new Array<number>(18).fill(0)
    hints[0] = MIN_SIZE | GRAVITY | (place ? POSITION : 0)
    hints[1] = place?.x ?? 0
    hints[2] = place?.y ?? 0
    hints[5] = look.minWidth
    hints[6] = look.minHeight
    hints[17] = STATIC_GRAVITY
    write(window, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', hints)
    if (!look.frame) write(window, '_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', [2, 0, 0, 0, 0])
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
    const [[shown], states, [active]] = await Promise.all([
      read(window, 'WM_STATE'),
      read(window, '_NET_WM_STATE'),
      read(root, '_NET_ACTIVE_WINDOW'),
    ])
    const visible = shown === NORMAL || shown === ICONIC
    const minimized = shown === ICONIC
    // The engine showed it first, and a manager that was still at it shows it once more.
    if (visible && !isWanted) return withdraw()
    const has = (name: Atom) => states.includes(atoms[name])
    state = {
      visible,
      minimized,
      // Hidden, it keeps what it will have when it is shown again.
      maximized: visible ? MAXIMIZED.every(has) : state.maximized,
      fullScreen: visible ? has('_NET_WM_STATE_FULLSCREEN') : state.fullScreen,
      focused: visible && !minimized && active === window,
    }
    onState(state)
  }

  const changeState = (add: boolean, first: Atom, second?: Atom) =>
    request(window, '_NET_WM_STATE', [
      add ? 1 : 0,
      atoms[first],
      second ? atoms[second] : 0,
      BY_USER,
      0,
    ])

  withdraw()
  x.ConfigureWindow(window, { width: look.width, height: look.height })
  x.ChangeWindowAttributes(window, { eventMask: eventMask.PropertyChange })
  dress()
  const watched = [
    atoms.WM_STATE,
    atoms._NET_ACTIVE_WINDOW,
    atoms._NET_WM_ICON,
    atoms._NET_WM_STATE,
  ]
  display.onEvent(({ name, wid, atom }) => {
    if (name !== 'PropertyNotify' || (wid !== window && wid !== root)) return
    const follow = atom === atoms._NET_WM_ICON ? keepIcon : refresh
    if (watched.includes(atom)) follow().catch(() => {}) // the window is gone
  })

  await refresh()

  const { press, move, release } = createPointerMoves(display, window, look)

  return {
    id: `${window}`,
    show() {
      if (!state.visible) dress()
      isWanted = true
      x.MapWindow(window)
    },
    hide() {
      ask<{ destX: number; destY: number }>((reply) =>
        x.TranslateCoordinates(window, root, 0, 0, reply),
      )
        .then(({ destX, destY }) => {
          place = { x: destX, y: destY }
        })
        .catch(() => {}) // the window is gone
      // The server answers the question first, as it came first.
      isWanted = false
      withdraw()
    },
    minimize: () => request(window, 'WM_CHANGE_STATE', [ICONIC, 0, 0, 0, 0]),
    restore: () => x.MapWindow(window),
    setMaximized: (value) => changeState(value, ...MAXIMIZED),
    setFullScreen: (value) => changeState(value, '_NET_WM_STATE_FULLSCREEN'),
    focus: () => request(window, '_NET_ACTIVE_WINDOW', [BY_USER, 0, 0, 0, 0]),
    handle(note) {
      if (note.kind === 'press') {
        if (!state.maximized && !state.fullScreen) press(note.edge)
      } else if (note.kind === 'double-press') {
        changeState(!state.maximized, ...MAXIMIZED)
      } else if (note.kind === 'move') move()
      else release()
    },
  }
}
