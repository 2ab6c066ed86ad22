/*
 * Builds the accounts part of a window: one flow made from the account's ports is shared by the
 * windows, while each gets its own server that posts under `accounts`.
 */
import type { WindowFeature } from '../../ipc/index.ts'
import { type AccountActionsPorts, createAccountActions } from './account-actions.ts'
import { createAccountsFlow } from './accounts-flow.ts'
import { type AccountsServerPorts, createAccountsServer } from './accounts-server.ts'

/**
 * `settingsLogin` is optional here, and its absence turns the feature off.
 */
export interface AccountsPorts
  extends AccountActionsPorts,
    Partial<Pick<AccountsServerPorts, 'settingsLogin'>> {}

export function createAccountsFeature({ settingsLogin, ...ports }: AccountsPorts): WindowFeature {
  if (!settingsLogin) return () => ({}) // whoever leaves an account needs a way to another one
  const { owner } = ports.identity
  const flow = createAccountsFlow(owner, createAccountActions(ports))
  return ({ post }) => ({
    accounts: createAccountsServer({ owner, flow, settingsLogin }, (event) =>
      post('accounts', event),
    ),
  })
}
