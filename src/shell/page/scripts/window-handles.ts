import type { Note } from './host.ts'

/**
 * What moves and resizes a window that the desktop gives no frame: the page's drag regions and the
 * window's edges. The window itself is moved by the program. Travels as text.
 */
export function addWindowHandles(frontLayer: () => Element): void {
  const send = globalThis.hostNote
  const note = (content: Note) => send(JSON.stringify(content))

  function follow(element: Element, pointer: PointerEvent, edge: string): void {
    element.setPointerCapture(pointer.pointerId)
    const stop = new AbortController()
    const on = (type: string, kind: 'move' | 'release') =>
      element.addEventListener(type, () => note({ kind }), { signal: stop.signal })
    on('pointermove', 'move')
    on('lostpointercapture', 'release')
    element.addEventListener('lostpointercapture', () => stop.abort(), { signal: stop.signal })
    note({ kind: 'press', edge })
  }

  /** The nearest mark counts, so a button in a title bar can take itself out. */
  function isDragRegion(target: EventTarget | null): boolean {
    for (let at = target instanceof Element ? target : null; at; at = at.parentElement) {
      const region = getComputedStyle(at).getPropertyValue('app-region')
      if (region === 'drag' || region === 'no-drag') return region === 'drag'
    }
    return false
  }

  let isPressed = false
  addEventListener('pointerdown', (event) => {
    isPressed = event.isTrusted && event.button === 0 && isDragRegion(event.target)
    if (isPressed) follow(document.documentElement, event, '')
  })
  // Its target is the one that follows the pointer by now.
  addEventListener('mousedown', ({ detail }) => {
    if (isPressed && detail === 2) note({ kind: 'double-press' })
  })

  const EDGES = {
    n: 'inset: 0 8px auto; height: 4px',
    s: 'inset: auto 8px 0; height: 4px',
    w: 'inset: 8px auto 8px 0; width: 4px',
    e: 'inset: 8px 0 8px auto; width: 4px',
    nw: 'inset: 0 auto auto 0; width: 8px; height: 8px',
    ne: 'inset: 0 0 auto auto; width: 8px; height: 8px',
    sw: 'inset: auto auto 0 0; width: 8px; height: 8px',
    se: 'inset: auto 0 0 auto; width: 8px; height: 8px',
  }

  addEventListener('DOMContentLoaded', () => {
    const holder = document.createElement('div')
    holder.style.display = 'contents'
    const root = holder.attachShadow({ mode: 'closed' })
    for (const [edge, place] of Object.entries(EDGES)) {
      const handle = document.createElement('div')
      handle.style.cssText = `position: fixed; z-index: 2147483647; ${place}; cursor: ${edge}-resize`
      handle.addEventListener('pointerdown', (event) => {
        event.stopPropagation()
        isPressed = false
        if (event.isTrusted && event.button === 0) follow(handle, event, edge)
      })
      // Whoever resizes the window goes on where they were.
      handle.addEventListener('mousedown', (event) => event.preventDefault())
      root.append(handle)
    }
    document.documentElement.append(holder)
    // A dialog that comes or goes changes what lies under the pointer.
    const keepInFront = () => {
      const layer = frontLayer()
      if (holder.parentNode !== layer) layer.append(holder)
    }
    addEventListener('pointerover', keepInFront, { capture: true })
  })
}
