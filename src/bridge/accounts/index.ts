/** The accounts that are saved on this computer. */
export {
  type AccountRow,
  type AccountsClient,
  type AccountsCommand,
  type AccountsData,
  type AccountsDialog,
  type AccountsEvent,
  type AccountsNotice,
  type AccountsRequest,
  parseAccountsRequest,
} from './accounts.ts'
