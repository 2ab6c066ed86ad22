import { createClient, eventMask, type Geometry, type XClient } from 'x11'
import { ShellError } from '../errors.ts'

const ATOMS = [
  'ATOM',
  'CARDINAL',
  'STRING',
  'WINDOW',
  'WM_CHANGE_STATE',
  'WM_CLASS',
  'WM_NORMAL_HINTS',
  'WM_SIZE_HINTS',
  'WM_STATE',
  'WM_TRANSIENT_FOR',
  '_MOTIF_WM_HINTS',
  '_NET_ACTIVE_WINDOW',
  '_NET_CLIENT_LIST',
  '_NET_CURRENT_DESKTOP',
  '_NET_WM_DESKTOP',
  '_NET_WM_ICON',
  '_NET_WM_PID',
  '_NET_WM_STATE',
  '_NET_WM_STATE_DEMANDS_ATTENTION',
  '_NET_WM_STATE_FULLSCREEN',
  '_NET_WM_STATE_HIDDEN',
  '_NET_WM_STATE_MAXIMIZED_HORZ',
  '_NET_WM_STATE_MAXIMIZED_VERT',
  '_NET_WORKAREA',
] as const

export type Atom = (typeof ATOMS)[number]

export interface Box {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

export interface Display {
  readonly root: number
  readonly atoms: Readonly<Record<Atom, number>>
  readonly x: XClient
  /** Settles once it has gone, as it does when its user logs out. */
  readonly ended: Promise<void>
  /** Tells of changed properties: the root's, and those of windows that were asked to tell. */
  onProperty(listener: (window: number, property: number) => void): () => void
  /** The property's 32-bit words, none when it isn't there. */
  read(window: number, property: Atom): Promise<number[]>
  write(window: number, property: Atom, type: Atom, words: readonly number[]): void
  /** Asks the window manager. */
  request(window: number, type: Atom, data: readonly number[]): void
  /** Where it lies on the screen. */
  boxOf(window: number): Promise<Box>
  /** One request that is answered. */
  ask<T>(send: (reply: (error: Error | null, value: T) => void) => void): Promise<T>
}

function ask<T>(send: (reply: (error: Error | null, value: T) => void) => void): Promise<T> {
  return new Promise((resolve, reject) => {
    send((error, value) => {
      if (error) reject(error)
      else resolve(value)
      return true // a failure is told here, not as an event as well
    })
  })
}

const wordsOf = (data: Buffer): number[] =>
  Array.from({ length: data.length >> 2 }, (_, index) => data.readUInt32LE(index * 4))

export async function openDisplay(): Promise<Display> {
  const { client: x, screen } = await ask<Parameters<Parameters<typeof createClient>[1]>[1]>(
    (reply) => createClient({}, reply),
  ).catch(() => {
    throw new ShellError('ERR_SHELL_DISPLAY', 'There is no X11 display to show a window on.')
  })
  const [{ root }] = screen
  const listeners = new Set<(window: number, property: number) => void>()
  x.on('event', ({ name, wid, atom }) => {
    if (name === 'PropertyNotify') for (const listener of [...listeners]) listener(wid, atom)
  })
  // Requests about a window that has just gone.
  x.on('error', () => {})
  x.ChangeWindowAttributes(root, { eventMask: eventMask.PropertyChange })

  const entries = ATOMS.map(async (name) => {
    const atom = await ask<number>((reply) => x.InternAtom(false, name, reply))
    return [name, atom] as const
  })
  const atoms = Object.fromEntries(await Promise.all(entries)) as Record<Atom, number>

  return {
    root,
    atoms,
    x,
    ended: new Promise((resolve) => x.stream.once('close', () => resolve())),
    onProperty(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    async read(window, property) {
      const { data } = await ask<{ data: Buffer }>((reply) =>
        x.GetProperty(0, window, atoms[property], 0, 0, 1024, reply),
      )
      return wordsOf(data)
    },
    write: (window, property, type, words) =>
      x.ChangeProperty(0, window, atoms[property], atoms[type], 32, words),
    request: (window, type, data) => x.SendClientMessage(root, window, atoms[type], 32, data),
    async boxOf(window) {
      const [{ width, height }, { destX, destY }] = await Promise.all([
        ask<Geometry>((reply) => x.GetGeometry(window, reply)),
        ask<{ destX: number; destY: number }>((reply) =>
          x.TranslateCoordinates(window, root, 0, 0, reply),
        ),
      ])
      return { x: destX, y: destY, width, height }
    },
    ask,
  }
}
