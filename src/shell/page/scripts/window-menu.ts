import type { Note } from './host.ts'

/**
 * The program's menu. Its title stands at the top of the page, and F10 opens it as well. The page can
 * neither see into it nor press its buttons. A separator has no label. Travels as text.
 */
export function addWindowMenu(
  title: string,
  labels: readonly (string | null)[],
  frontLayer: () => Element,
): void {
  const send = globalThis.hostNote
  const note = (content: Note) => send(JSON.stringify(content))
  const style = new CSSStyleSheet()
  style.replaceSync(`
    [role=menu], .title { inset: 0 auto auto var(--window-menu-start, 8px) }
    .title {
      position: fixed; display: grid; align-content: center; height: 31px; padding: 0 8px;
      font-size: 12px; line-height: 16px; color: GrayText; user-select: none;
    }
    button.title { font-family: inherit; color: transparent; background: none; border: 0 }
    [role=menu] {
      --line: color-mix(in srgb, CanvasText 10%, Canvas);
      margin: 32px 0 0; padding: 6px; min-width: 180px; font-size: 14px; line-height: 20px;
      background: Canvas; color: CanvasText; border: 1px solid var(--line); border-radius: 10px;
      box-shadow: 0 8px 24px rgb(0 0 0 / 14%);
    }
    [role=menuitem] {
      display: block; width: 100%; padding: 7px 10px; font: inherit; color: inherit;
      text-align: start; background: none; border: 0; border-radius: 8px; outline: 0;
    }
    [role=menuitem]:hover, [role=menuitem]:focus { background: var(--line) }
    hr { margin: 4px 0; border: 0; border-top: 1px solid var(--line) }
  `)

  function hold(content: Element): HTMLElement {
    const holder = document.createElement('div')
    holder.style.display = 'contents'
    const root = holder.attachShadow({ mode: 'closed' })
    root.adoptedStyleSheets = [style]
    root.append(content)
    return holder
  }

  const menu = document.createElement('div')
  menu.role = 'menu'
  menu.popover = 'auto'
  const menuHolder = hold(menu)

  for (const [index, label] of labels.entries()) {
    const entry = document.createElement(label === null ? 'hr' : 'button')
    menu.append(entry)
    if (label === null) continue
    entry.role = 'menuitem'
    entry.textContent = label
    entry.addEventListener('click', (event) => {
      if (!event.isTrusted) return
      menu.hidePopover()
      note({ kind: 'menu', index })
    })
  }

  menu.addEventListener('keydown', (event) => {
    event.stopPropagation() // a dialog around it would take Escape for itself
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (step === undefined) return
    const buttons = [...menu.querySelectorAll('button')]
    const at = buttons.findIndex((button) => button.matches(':focus'))
    buttons.at((at + step) % buttons.length)?.focus()
  })
  let focusedBefore: Element | null = null
  menu.addEventListener('toggle', (event) => {
    if ((event as ToggleEvent).newState === 'open') return
    menuHolder.remove()
    // Unless the press that closed it has given the focus to something else.
    if (document.activeElement === document.body) (focusedBefore as HTMLElement | null)?.focus()
  })

  function open(): void {
    if (menuHolder.isConnected) return
    focusedBefore = document.activeElement
    frontLayer().append(menuHolder)
    menu.showPopover()
    menu.querySelector('button')?.focus()
  }

  addEventListener(
    'keydown',
    (event) => {
      const modified = event.ctrlKey || event.altKey || event.shiftKey || event.metaKey
      if (event.key !== 'F10' || modified || !event.isTrusted) return
      event.preventDefault()
      event.stopImmediatePropagation()
      if (!event.repeat) open()
    },
    { capture: true },
  )

  const label = document.createElement('span')
  label.className = 'title'
  label.textContent = title
  label.ariaHidden = 'true'
  const labelHolder = hold(label)
  const showLabel = () => {
    if (!labelHolder.isConnected) document.documentElement.append(labelHolder)
  }
  // Not before the page has drawn something, or its window would be shown with this alone.
  new PerformanceObserver(showLabel).observe({ type: 'paint', buffered: true })

  // What takes the press lies over it, and over any dialog that leaves it in view.
  const opener = document.createElement('button')
  opener.className = 'title'
  opener.textContent = title
  opener.ariaHasPopup = 'menu'
  opener.tabIndex = -1 // it has a key of its own
  let wasOpen = false
  opener.addEventListener('pointerdown', () => {
    wasOpen = menuHolder.isConnected // the press itself closes the menu, before the click comes
  })
  opener.addEventListener('mousedown', (event) => event.preventDefault()) // it keeps the focus
  opener.addEventListener('click', () => {
    if (!wasOpen) open()
  })
  const openerHolder = hold(opener)
  const keepInFront = () => {
    showLabel()
    const layer = frontLayer()
    if (openerHolder.parentNode !== layer) layer.append(openerHolder)
  }
  addEventListener('pointerover', keepInFront, { capture: true })
}
