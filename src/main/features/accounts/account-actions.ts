import { isValidDid } from '@quorl/app-core/lib'
import type { DesktopSession } from '../../../bridge/index.ts'
import { type AccountTransfers, type FindData, requireData } from '../../account/data/index.ts'
import type { LoginServices } from '../../account/devices/index.ts'
import type { DesktopIdentity } from '../../account/identity/index.ts'
import { openAccountRows, rowIdOf } from './account-rows.ts'
import { refuse } from './failures.ts'

export interface AccountActionsPorts {
  readonly identity: DesktopIdentity
  readonly login: Pick<
    LoginServices,
    'accounts' | 'confirmDeviceRemoval' | 'signOut' | 'switchAccount'
  >
  readonly findData: FindData
}

export type AccountActions = ReturnType<typeof createAccountActions>

/** What can be done with the saved accounts. */
export function createAccountActions({ identity, login, findData }: AccountActionsPorts) {
  const { owner } = identity
  const { accounts } = login
  const listAccounts = () => accounts.listAccounts().filter(({ did }) => isValidDid(did))

  function transfersOf(session: DesktopSession): AccountTransfers {
    return owner.readLocal(session, (core) => requireData(findData, core, session).transfers)
  }

  return {
    removedDevice: accounts.removedDevice,
    confirmDeviceRemoval: () => login.confirmDeviceRemoval(identity),

    rows: (session: DesktopSession, changed: () => void) =>
      openAccountRows({ owner, findData, listAccounts }, session, changed),

    /** Whom the page means. */
    resolve: (rowId: string): string | undefined =>
      listAccounts().find(({ did }) => rowIdOf(did) === rowId)?.did,

    hasTransfers: async (session: DesktopSession) => transfersOf(session).hasPending(),
    cancelTransfers: async (session: DesktopSession) => transfersOf(session).interrupt(),
    holdTransfers: (session: DesktopSession) => transfersOf(session).hold(),

    /** Gives the switch itself; nothing where the account has to sign in again. */
    async prepareSwitch(session: DesktopSession, did: string) {
      const inTurn = (write: () => Promise<void>) => owner.use(session, write)
      const binding = await accounts.checkSavedDevice(did, inTurn)
      owner.assertSession(session)
      if (binding === 'unconfirmed') refuse('ERR_DEVICE_REGISTRATION_UNCONFIRMED')
      return binding === null ? undefined : () => login.switchAccount(identity, binding)
    },

    /** Tells which account comes next as soon as that is known. */
    async signOut(onSwitch: (did: string) => void): Promise<void> {
      await login.signOut(identity, onSwitch)
    },

    remove: (session: DesktopSession, did: string): Promise<void> =>
      owner.use(session, async () => {
        if ((await accounts.removeIdentity(did)) !== 'ok') refuse('ERR_ACCOUNT_REMOVE')
      }),
  }
}
