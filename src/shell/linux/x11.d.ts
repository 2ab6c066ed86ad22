/** The part of the package that the window needs. It brings no types of its own. */
declare module 'x11' {
  type Reply<T> = (error: Error | null, value: T) => void

  export interface XEvent {
    readonly name: string
    readonly wid: number
    readonly atom: number
    readonly mode: number
  }

  export interface Geometry {
    readonly xPos: number
    readonly yPos: number
    readonly width: number
    readonly height: number
  }

  export interface XClient {
    on(event: 'event', listener: (event: XEvent) => void): void
    on(event: 'error', listener: (error: Error) => void): void
    off(event: 'event', listener: (event: XEvent) => void): void
    /** The connection. */
    readonly stream: import('node:net').Socket
    InternAtom(onlyIfExists: boolean, name: string, reply: Reply<number>): void
    ChangeWindowAttributes(window: number, attributes: { eventMask: number }): void
    ChangeProperty(
      mode: 0,
      window: number,
      name: number,
      type: number,
      bits: 8 | 32,
      data: Buffer | readonly number[],
    ): void
    GetProperty(
      remove: 0,
      window: number,
      name: number,
      type: 0,
      offset: 0,
      words: number,
      reply: Reply<{ readonly data: Buffer }>,
    ): void
    GetGeometry(window: number, reply: Reply<Geometry>): void
    TranslateCoordinates(
      from: number,
      to: number,
      x: number,
      y: number,
      reply: Reply<{ readonly destX: number; readonly destY: number }>,
    ): void
    QueryPointer(
      window: number,
      reply: Reply<{ readonly rootX: number; readonly rootY: number; readonly keyMask: number }>,
    ): void
    GrabKeyboard(
      window: number,
      ownerEvents: 0,
      time: 0,
      pointerMode: 1,
      keyboardMode: 1,
      reply: Reply<number>,
    ): void
    UngrabKeyboard(time: 0): void
    MapWindow(window: number): void
    UnmapWindow(window: number): void
    ConfigureWindow(
      window: number,
      place: { x?: number; y?: number; width?: number; height?: number },
    ): void
    SendEvent(window: number, propagate: 0, mask: number, event: object): void
    SendClientMessage(
      to: number,
      about: number,
      type: number,
      bits: 32,
      data: readonly number[],
    ): void
    terminate(): void
  }

  export const eventMask: Readonly<Record<string, number>>

  export function createClient(
    options: { display?: string },
    reply: Reply<{
      readonly client: XClient
      readonly screen: readonly { readonly root: number }[]
    }>,
  ): void
}
