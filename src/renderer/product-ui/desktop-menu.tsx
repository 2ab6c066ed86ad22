import { languageOf, type UiLocale } from '@quorl/ui-shared/i18n'
import {
  Fragment,
  type KeyboardEvent,
  type MouseEvent,
  type PointerEvent,
  type ReactNode,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { followLeaving } from './follow-leaving.ts'
import { type MenuAnchor, placeMenu } from './place-menu.ts'
import { stepByArrows } from './step-by-arrows.ts'
import { WORKSPACE_LOCALE } from './workspace-locale.ts'
import './desktop-menu.css'

export interface MenuItem<Id extends string = string> {
  readonly id: Id
  readonly label: string
  /** `<MenuIcon name="menuCopy" />`. */
  readonly icon?: ReactNode
  /** In place of icon, label and check mark. */
  readonly content?: ReactNode
  /** Makes it one of several of which one holds. */
  readonly checked?: boolean
  readonly disabled?: boolean
  /** Something is lost by it. */
  readonly danger?: boolean
  readonly separatorBefore?: boolean
}

export interface MenuToolbar<Id extends string = string> {
  readonly label: string
  readonly items: readonly {
    readonly id: Id
    readonly label: string
    readonly pressed?: boolean
    readonly content: ReactNode
  }[]
}

/** The buttons of a menu's toolbar. The menu hears their presses, and leads through them by keyboard. */
export const MenuTools = ({ items }: Pick<MenuToolbar, 'items'>) =>
  items.map(({ id, label, pressed, content }) => (
    <button
      key={id}
      type="button"
      tabIndex={-1}
      aria-label={label}
      aria-pressed={pressed}
      data-popup-action={id}
    >
      {content}
    </button>
  ))

export interface DesktopMenuProps<Id extends string> {
  /** Its name for screen readers. */
  label: string
  /** Stands above the entries. */
  description?: { icon?: ReactNode; text: string }
  items: readonly MenuItem<Id>[]
  anchor: MenuAnchor
  /** Of its texts. It decides the direction, too. */
  locale?: UiLocale
  autoFocus?: boolean
  /** A row of buttons above the entries. */
  toolbar?: MenuToolbar<Id>
  /** In place of everything else. Its buttons with a `data-popup-action` choose that. */
  panel?: ReactNode
  /** What opens the menu, and decides itself what another press on it does. */
  anchorElement?: Element | null
  className?: string
  /** The menu stays open if this gives `false`. */
  onAction: (id: Id) => unknown
  onClose: (reason: 'outside' | 'scroll' | 'escape' | 'tab' | 'action') => void
}

/** Who gets the focus first, in this order. */
const FIRST = [
  '[data-emoji-grid] button:enabled',
  '[aria-checked="true"]:enabled',
  '[role^="menuitem"]:enabled',
  'button:enabled',
]

const focus = (element?: Element | null): void => {
  if (element instanceof HTMLElement) element.focus({ preventScroll: true })
}

/** A menu next to a point or a button. It is open while its owner draws it, wherever that is. */
export function DesktopMenu<Id extends string>({
  label,
  description,
  items,
  anchor,
  locale = WORKSPACE_LOCALE,
  autoFocus = true,
  toolbar,
  panel,
  anchorElement,
  className = '',
  onAction,
  onClose,
}: DesktopMenuProps<Id>) {
  const menu = useRef<HTMLDivElement>(null)
  const opener = useRef<Element>(null)
  const descriptionId = useId()
  /** What the highlight follows. */
  const [mode, setMode] = useState<'pointer' | 'keyboard' | undefined>(toolbar && 'keyboard')
  const hasPanel = panel !== undefined
  const language = languageOf(locale)

  const returnFocus = () => {
    if (opener.current?.isConnected) focus(opener.current)
  }

  const place = useEffectEvent(() => {
    if (!menu.current) return
    const viewport = { width: innerWidth, height: innerHeight }
    const placement = placeMenu(anchor, menu.current.getBoundingClientRect(), viewport)
    for (const [name, value] of Object.entries(placement)) {
      menu.current.style[name as keyof typeof placement] = `${value}px`
    }
  })

  const isInside = useEffectEvent((target: Node) =>
    [menu.current, anchorElement].some((element) => element?.contains(target)),
  )
  const leave = useEffectEvent((how: 'outside' | 'scroll') => {
    // The press may take it elsewhere. One that moves the window does not.
    if (how === 'outside') returnFocus()
    onClose(how)
  })

  useLayoutEffect(() => {
    const element = menu.current
    if (!element) return
    opener.current = document.activeElement
    element.showPopover()
    const sizes = new ResizeObserver(() => place())
    sizes.observe(element)
    const resize = () => place()
    addEventListener('resize', resize)
    const unfollow = followLeaving(
      opener.current,
      (target) => isInside(target),
      (how) => leave(how),
    )
    return () => {
      sizes.disconnect()
      removeEventListener('resize', resize)
      unfollow()
    }
  }, [])

  useLayoutEffect(() => {
    place()
    // An entry that is disabled under the user's hands hears no keys: the menu has to.
    const { activeElement } = document
    if (activeElement?.matches(':disabled') && menu.current?.contains(activeElement)) {
      focus(menu.current)
    }
  })

  // biome-ignore lint/correctness/useExhaustiveDependencies: what takes the menu's place starts anew
  useLayoutEffect(() => {
    if (!autoFocus || !menu.current) return
    const first = FIRST.map((selector) => menu.current?.querySelector(selector)).find(Boolean)
    focus(first ?? menu.current)
  }, [autoFocus, hasPanel])

  function choose({ target }: MouseEvent): void {
    const button = (target as Element).closest<HTMLElement>('[data-popup-action]')
    if (!button || onAction(button.dataset.popupAction as Id) === false) return
    returnFocus()
    onClose('action')
  }

  function follow({ target }: PointerEvent): void {
    const entry = (target as Element).closest('[role^="menuitem"]:enabled')
    if (!entry) return
    setMode('pointer')
    if (entry !== document.activeElement) focus(entry)
  }

  function press(event: KeyboardEvent<HTMLElement>): void {
    if (event.key === 'Escape') {
      event.preventDefault()
      event.stopPropagation()
      returnFocus()
      onClose('escape')
    } else if (event.key === 'Tab') onClose('tab')
    else if (stepAlong(event)) {
      event.stopPropagation() // a list around it would move on, too
      setMode('keyboard')
    }
  }

  function stepAlong(event: KeyboardEvent<HTMLElement>) {
    if (event.key !== 'ArrowLeft' && event.key !== 'ArrowRight') {
      return stepByArrows(event, { wraps: true })
    }
    const area = (event.target as Element).closest('[role="toolbar"]')
    const isForward = event.key === (language.dir === 'ltr' ? 'ArrowRight' : 'ArrowLeft')
    const key = isForward ? 'ArrowDown' : 'ArrowUp'
    return area && stepByArrows(event, { wraps: true, area, key })
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it hears what happens to its buttons
    <div
      ref={menu}
      // Above all else, and out of whatever would cut it off.
      popover="manual"
      className={`desktop-menu ${className}`}
      {...language}
      tabIndex={-1}
      data-mode={mode}
      onClick={choose}
      onPointerMove={follow}
      onKeyDown={press}
    >
      {hasPanel && (
        <div role="dialog" aria-label={label}>
          {panel}
        </div>
      )}
      {!hasPanel && toolbar && (
        <div role="toolbar" aria-label={toolbar.label}>
          <MenuTools items={toolbar.items} />
        </div>
      )}
      {!hasPanel && (items.length > 0 || !toolbar) && (
        <div
          role="menu"
          aria-label={label}
          aria-describedby={description && descriptionId}
          data-narrow={toolbar !== undefined}
        >
          {description && (
            <>
              <p id={descriptionId}>
                {description.icon}
                {description.text}
              </p>
              <hr />
            </>
          )}
          {items.map((item) => (
            <Fragment key={item.id}>
              {item.separatorBefore && <hr />}
              <Entry {...item} />
            </Fragment>
          ))}
        </div>
      )}
    </div>
  )
}

function Entry({ id, label, icon, content, checked, disabled, danger }: MenuItem) {
  const isRadio = checked !== undefined
  return (
    <button
      type="button"
      {...(isRadio ? { role: 'menuitemradio', 'aria-checked': checked } : { role: 'menuitem' })}
      disabled={disabled}
      tabIndex={-1}
      data-danger={danger}
      data-popup-action={id}
    >
      {content ?? (
        <>
          {!isRadio && (
            <span className="menu-icon" aria-hidden>
              {icon}
            </span>
          )}
          <span className="menu-label" data-lines="one" title={label}>
            {label}
          </span>
          {checked && (
            <span className="menu-check" aria-hidden>
              ✓
            </span>
          )}
        </>
      )}
    </button>
  )
}
