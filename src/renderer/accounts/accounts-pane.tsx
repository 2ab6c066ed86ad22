/*
 * Draws the saved accounts in the settings from the control's view store and turns presses into
 * calls on that control. While the identities are not ready, one status line stands in for the
 * list, the add button and the sign-out button. The list keeps just one thing of its own, which
 * row's menu is open and where; changes to the accounts come back through the store. A row other
 * than the current one can be switched to by pressing it or through its menu, which also offers
 * removal.
 */
import { shellAsset } from '@quorl/ui-shared/assets'
import { PrimaryButton } from '@quorl/ui-shared/components'
import type { UiLocale } from '@quorl/ui-shared/i18n'
import { R } from '@quorl/ui-shared/theme'
import { type MouseEvent, useState } from 'react'
import type { AccountRow } from '../../bridge/accounts/index.ts'
import {
  ContactCancelText,
  DesktopMenu,
  IconButton,
  type MenuAnchor,
  Picture,
  waitingText,
} from '../product-ui/index.ts'
import { useStore } from '../state/index.ts'
import type { Accounts, AccountsView } from './accounts.ts'
import type { AccountsText } from './accounts-text.ts'
import { IdentityLabel } from './identity-label.tsx'
import './accounts-pane.css'

interface AccountsPaneProps {
  control: Accounts
  labels: AccountsText
  locale: UiLocale
}

/** The saved accounts in the settings. */
export function AccountsPane({ control, labels, locale }: AccountsPaneProps) {
  const { identities } = useStore(control.view)
  // Past this check the type has narrowed, so identities.value can be read below. An empty list is
  // still ready: it leaves out the list but keeps the add and sign-out buttons.
  if (identities.status !== 'ready') {
    return (
      <p className="accounts-status" role="status">
        {statusOf(identities, labels)}
      </p>
    )
  }
  return (
    <>
      <div className="accounts-pane">
        {identities.value.length > 0 && (
          <AccountList rows={identities.value} control={control} labels={labels} locale={locale} />
        )}
        <button
          type="button"
          className="accounts-add"
          data-testid="accounts-add"
          onClick={() => control.add('settings')}
        >
          <Picture {...shellAsset('accountAdd')} />
          {labels.addIdentity}
        </button>
      </div>
      <footer className="accounts-footer" data-testid="accounts-sign-out">
        <PrimaryButton
          label={labels.signOut}
          height={44}
          radius={R.md}
          fontSize={15}
          textStyle={ContactCancelText}
          onPress={() => control.signOut()}
        />
      </footer>
    </>
  )
}

function statusOf(identities: AccountsView['identities'], labels: AccountsText) {
  // Called once "ready" is ruled out, so whatever is not a failure is shown as waiting. Of the
  // failures, only ERR_CAPABILITY_UNAVAILABLE gets a text of its own; createAccounts sets that
  // code when it is given no client to open.
  if (identities.status !== 'failed') return waitingText(labels.loading)
  const isMissing = identities.error.code === 'ERR_CAPABILITY_UNAVAILABLE'
  return isMissing ? labels.unavailable : labels.failed
}

/**
 * Holds the id and not the row itself, so the menu acts on the row as the latest list has it.
 */
interface OpenMenu {
  readonly id: string
  readonly anchor: MenuAnchor
  /** Decides itself what another press on it does. */
  readonly button?: Element
}

interface AccountListProps extends AccountsPaneProps {
  rows: readonly AccountRow[]
}

function AccountList({ rows, control, labels, locale }: AccountListProps) {
  const [menu, setMenu] = useState<OpenMenu>()
  // Derived at each render, so the menu goes away by itself when its account leaves the list or
  // becomes the current one, even though the menu state is still set.
  const opened = rows.find(({ id, current }) => id === menu?.id && !current)

  function toggle(id: string, button: Element): void {
    // Compares ids and not buttons, so the button also closes a menu that a right click on the
    // same row has opened.
    if (menu?.id === id) {
      setMenu(undefined)
      return
    }
    const { left, top, right, bottom } = button.getBoundingClientRect()
    // The menu lines up with the end of the button, which is its left side where the text runs
    // from right to left.
    const align = getComputedStyle(button).direction === 'rtl' ? 'left' : 'right'
    // Widens the button's box by 6 pixels above and below to leave a gap to the menu: a button
    // from 100 to 124 gives an anchor from 94 to 130.
    const anchor = { kind: 'rect', left, top: top - 6, right, bottom: bottom + 6, align } as const
    setMenu({ id, anchor, button })
  }

  function openAt(event: MouseEvent, { id, current }: AccountRow): void {
    // Comes before the check for the current account, so the browser's own menu is held back on
    // that row too, although no other opens there.
    event.preventDefault()
    if (current) return
    // Leaves out the button, as no button opened this menu; it hangs on the pointer's position.
    setMenu({ id, anchor: { kind: 'point', x: event.clientX, y: event.clientY } })
  }

  return (
    <ul className="accounts-list">
      {rows.map((identity) => (
        <li key={identity.id} onContextMenu={(event) => openAt(event, identity)}>
          <button
            type="button"
            data-account-id={identity.id}
            aria-current={identity.current}
            disabled={identity.current}
            onClick={() => control.switchTo(identity.id, 'settings')}
          >
            <IdentityLabel identity={identity} />
          </button>
          {identity.current ? (
            <Picture {...shellAsset('accountCheck')} />
          ) : (
            <IconButton
              label={labels.more}
              icon={shellAsset('more')}
              size={24}
              aria-haspopup="menu"
              aria-expanded={identity.id === opened?.id}
              onClick={({ currentTarget }) => toggle(identity.id, currentTarget)}
            />
          )}
        </li>
      ))}
      {menu && opened && (
        <DesktopMenu
          label={labels.more}
          locale={locale}
          anchor={menu.anchor}
          anchorElement={menu.button}
          items={[
            {
              id: 'select',
              label: labels.selectIdentity,
              icon: <Picture {...shellAsset('accountSelect')} />,
            },
            {
              id: 'remove',
              label: labels.removeIdentity,
              icon: <Picture {...shellAsset('accountRemove')} />,
              danger: true,
              separatorBefore: true,
            },
          ]}
          onAction={(action) =>
            void (action === 'select'
              ? control.switchTo(opened.id, 'settings')
              : control.remove(opened.id))
          }
          onClose={() => setMenu(undefined)}
        />
      )}
    </ul>
  )
}
