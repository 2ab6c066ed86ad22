import type { Note } from './host.ts'

/**
 * The menu that F10 opens over the page. The page can neither see into it nor press its buttons.
 * A separator has no label. Travels as text.
 */
export function addWindowMenu(labels: readonly (string | null)[], frontLayer: () => Element): void {
  const send = globalThis.hostNote
  const note = (content: Note) => send(JSON.stringify(content))
  const holder = document.createElement('div')
  holder.style.display = 'contents'
  const menu = document.createElement('div')
  const root = holder.attachShadow({ mode: 'closed' })
  const style = new CSSStyleSheet()
  style.replaceSync(`
    [role=menu] {
      inset: 36px auto auto 8px; margin: 0; padding: 4px; min-width: 180px; font: menu;
      background: Canvas; color: CanvasText; border: 1px solid GrayText; border-radius: 8px;
      box-shadow: 0 4px 16px rgb(0 0 0 / 25%);
    }
    button {
      display: block; width: 100%; padding: 8px 12px; font: inherit; color: inherit;
      text-align: start; background: none; border: 0; border-radius: 4px; outline: 0;
    }
    button:hover, button:focus { background: Highlight; color: HighlightText }
    hr { margin: 4px 8px; border: 0; border-top: 1px solid GrayText }
  `)
  root.adoptedStyleSheets = [style]
  menu.role = 'menu'
  menu.popover = 'auto'
  root.append(menu)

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
  menu.addEventListener('toggle', (event) => {
    if ((event as ToggleEvent).newState === 'closed') holder.remove()
  })

  const open = (event: KeyboardEvent) => {
    const modified = event.ctrlKey || event.altKey || event.shiftKey || event.metaKey
    if (event.key !== 'F10' || modified || !event.isTrusted) return
    event.preventDefault()
    event.stopImmediatePropagation()
    if (event.repeat || holder.isConnected) return
    frontLayer().append(holder)
    menu.showPopover()
    menu.querySelector('button')?.focus()
  }
  addEventListener('keydown', open, { capture: true })
}
