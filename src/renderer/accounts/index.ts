/** The accounts that are saved on this computer: the ways between them, and to another one. */
export { AccountLoginPane, AccountLoginTitle } from './account-login-pane.tsx'
export { AccountSwitchOverlay } from './account-switch-overlay.tsx'
export {
  type Accounts,
  createAccounts,
  type LastAccountRequest,
} from './accounts.ts'
export { AccountsPane } from './accounts-pane.tsx'
export { type AccountsText, accountsText } from './accounts-text.ts'
export { QuickAccountsMenu } from './quick-accounts-menu.tsx'
