// Menus of every form, for trying them in a browser.
import { useState } from 'react'
import { mountRenderer } from '../../start/mount.tsx'
import '../../workspace/desktop-shell.css'
import {
  DesktopMenu,
  type DesktopMenuProps,
  DesktopModal,
  type MenuAnchor,
  MenuIcon,
  stepByArrows,
} from '../index.ts'

type Form = Omit<DesktopMenuProps<string>, 'anchor' | 'onAction' | 'onClose'>

const ITEMS = [
  { id: 'copy', label: 'Copy', icon: <MenuIcon name="menuCopy" /> },
  { id: 'edit', label: 'Edit', icon: <MenuIcon name="menuEdit" />, disabled: true },
  { id: 'more', label: 'Stay open', icon: <MenuIcon name="menuSelect" /> },
  {
    id: 'delete',
    label: 'Delete whatever there is in this chat, with all of its pictures',
    icon: <MenuIcon name="menuDelete" />,
    danger: true,
    separatorBefore: true,
  },
]

const REACTIONS = {
  label: 'Reactions',
  items: ['👍', '🔥', '👏'].map((id) => ({ id, label: id, pressed: id === '🔥', content: id })),
}

const FORMS: Record<string, Form> = {
  plain: { label: 'Plain', items: ITEMS, description: { text: 'Edited at 9:05' } },
  radio: {
    label: 'Radio',
    items: ['One', 'Two', 'Three'].map((label) => ({ id: label, label, checked: label === 'Two' })),
  },
  toolbar: { label: 'Toolbar', items: ITEMS, toolbar: REACTIONS },
  arabic: { label: 'Toolbar', items: ITEMS, toolbar: REACTIONS, locale: 'ar' },
  panel: {
    label: 'Panel',
    items: [],
    panel: (
      <div data-emoji-grid>
        <button type="button" data-popup-action="🙂">
          🙂
        </button>
      </div>
    ),
  },
  tall: {
    label: 'Tall',
    items: Array.from({ length: 40 }, (_, i) => ({ id: `${i}`, label: `Entry ${i}` })),
  },
}

declare global {
  /** What the menus have told their owner. */
  var heard: string[]
}
globalThis.heard = []

function Menus() {
  const [open, setOpen] = useState<{ form: Form; anchor: MenuAnchor; trigger: Element }>()
  return (
    <>
      {Object.entries(FORMS).map(([name, form]) => (
        <button
          key={name}
          type="button"
          style={{ margin: 8 }}
          onClick={({ currentTarget }) => {
            const { left, top, right, bottom } = currentTarget.getBoundingClientRect()
            const anchor = { kind: 'rect', left, top, right, bottom } as const
            setOpen({ form, anchor, trigger: currentTarget })
          }}
        >
          {name}
        </button>
      ))}
      {open && (
        <DesktopMenu
          {...open.form}
          anchor={open.anchor}
          anchorElement={open.trigger}
          onAction={(id) => {
            heard.push(id)
            return id !== 'more'
          }}
          onClose={(reason) => {
            heard.push(reason)
            setOpen(undefined)
          }}
        />
      )}
    </>
  )
}

function Page() {
  const [isAsking, setAsking] = useState(false)
  return (
    <div className="desktop-shell">
      <ul
        style={{ contain: 'strict', blockSize: 60, margin: 0, padding: 0, overflow: 'auto' }}
        onKeyDown={(event) => stepByArrows(event)}
      >
        <Menus />
        <li style={{ blockSize: 2000 }}>A list that cuts off what leaves it, with arrow keys</li>
      </ul>
      <button type="button" onClick={() => setAsking(true)}>
        ask
      </button>
      {isAsking && (
        <DesktopModal
          aria-label="Dialog"
          initialFocus="button"
          style={{ inlineSize: 400 }}
          onCancel={() => setAsking(false)}
        >
          <Menus />
        </DesktopModal>
      )}
    </div>
  )
}

mountRenderer(<Page />)
