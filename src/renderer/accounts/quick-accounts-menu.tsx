/*
 * Shows the accounts as a menu beside the navigation bar, for switching quickly or adding another.
 * Whether it is open is not kept here: the control's store holds the button that was pressed, and
 * closing goes back through the control. What is chosen is passed on with the source "navigation",
 * so that a failed switch does not open the settings list.
 */
import { shellAsset } from '@quorl/ui-shared/assets'
import type { UiLocale } from '@quorl/ui-shared/i18n'
import { DesktopMenu, type MenuItem, Picture } from '../product-ui/index.ts'
import { useStore } from '../state/index.ts'
import type { Accounts } from './accounts.ts'
import type { AccountsText } from './accounts-text.ts'
import { IdentityLabel } from './identity-label.tsx'
import './quick-accounts-menu.css'

interface QuickAccountsMenuProps {
  control: Accounts
  labels: AccountsText
  locale: UiLocale
}

/**
 * Shares one set of ids with the accounts in the menu, so no account may have this id.
 */
const ADD = 'add'

/** The saved accounts beside the chats, for going from one to another. */
export function QuickAccountsMenu({ control, labels, locale }: QuickAccountsMenuProps) {
  const { identities, menuButton } = useStore(control.view)
  // An open menu also disappears when the list stops being ready, as it would have no rows to
  // show.
  if (!menuButton || identities.status !== 'ready') return null
  // The horizontal place comes from the whole bar and the vertical one from the button. A bar that
  // ends at 72 puts the menu at 80, level with the button's lower edge. Outside a nav element the
  // button serves for both.
  const bar = (menuButton.closest('nav') ?? menuButton).getBoundingClientRect()
  // The current account is ticked and disabled at once: it is shown, but cannot be chosen again.
  const rows = identities.value.map(
    (identity): MenuItem => ({
      id: identity.id,
      label: identity.title,
      checked: identity.current,
      disabled: identity.current,
      content: (
        <>
          <IdentityLabel identity={identity} compact />
          {identity.current && <Picture {...shellAsset('accountQuickCheck')} />}
        </>
      ),
    }),
  )

  return (
    <DesktopMenu
      className="quick-accounts"
      label={labels.accounts}
      locale={locale}
      anchor={{
        kind: 'point',
        x: bar.right + 8,
        y: menuButton.getBoundingClientRect().bottom,
        vertical: 'above',
      }}
      anchorElement={menuButton}
      items={[
        ...rows,
        {
          id: ADD,
          label: labels.addIdentity,
          icon: <Picture {...shellAsset('accountQuickAdd')} />,
          separatorBefore: rows.length > 0,
        },
      ]}
      onAction={(id) =>
        void (id === ADD ? control.add('navigation') : control.switchTo(id, 'navigation'))
      }
      onClose={control.closeMenu}
    />
  )
}
