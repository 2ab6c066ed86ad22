import type { AppLifecyclePort } from '@quorl/app-core/api'
import type { Ipc } from '../../shell/index.ts'
import { type AvatarPickers, createAvatarScheme } from '../account/avatars/index.ts'
import { createDesktopIdentity, type DesktopIdentity } from '../account/identity/index.ts'
import type { SelfCheck } from '../desktop/self-check/index.ts'
import {
  createExternalLogins,
  createPairLogin,
  type ExternalAuthPorts,
} from '../features/login/index.ts'
import { createChatFiles, type NativeFileHost } from '../features/media/index.ts'
import { installDesktopIpc } from '../ipc/index.ts'
import { type AccountsPorts, createAccounts } from './accounts.ts'
import { createFeatures } from './features.ts'
import { createPickedAvatars } from './picked-avatars.ts'

export interface ProgramPorts extends Omit<AccountsPorts, 'config'> {
  /** Without them nobody can sign in. */
  readonly config?: AccountsPorts['config']
  readonly lifecycle: AppLifecyclePort
  readonly ipc: Ipc
  readonly isDiagnostics?: boolean
  /** The page that may ask, exactly. */
  readonly entryUrl: string
  readonly selfCheck?: SelfCheck
  /** Without it, the phone is the only way to sign in. */
  readonly externalAuth?: Omit<ExternalAuthPorts, 'fetch'>
  copyText(text: string): Promise<void>
  readonly fileHost: NativeFileHost
  readonly avatarPickers: AvatarPickers
  /** For copies of what the user brings into chats. Whatever lies there is deleted at the start. */
  readonly fileDirectory: string
  /** Given in the order of opening: the latest has to run first. */
  closeLater(step: () => unknown): void
}

/**
 * The whole main process but for its shell: the desktop, its disk and its network are handed in. The
 * program starts with this, and so does whatever runs without a window.
 */
export function createProgram(ports: ProgramPorts) {
  const { config, lifecycle, ipc, entryUrl, selfCheck, storage, closeLater } = ports
  const { copyText, externalAuth, fileHost: host, fileDirectory: directory, isDiagnostics } = ports
  const accounts = config && createAccounts({ ...ports, config }, (): DesktopIdentity => identity)
  const login = accounts?.login
  if (login) closeLater(login.close)
  const serverTimeNow = login?.services.clock.serverTimeNow ?? Date.now
  const identity = createDesktopIdentity({ config, lifecycle, serverTimeNow }, login?.source)
  closeLater(identity.stop)
  const { owner } = identity
  const files = accounts && createChatFiles({ owner, directory, host })
  if (files) closeLater(files.dispose)
  const picked =
    accounts && createPickedAvatars({ ...accounts, owner, pickers: ports.avatarPickers })
  const pairLogin = login && createPairLogin(login.pairing(identity))
  if (pairLogin) closeLater(pairLogin.dispose)

  const removalPending = () => login !== undefined && login.accounts.removedDevice() !== null
  const { fetch } = ports.network
  const externalLogins =
    login &&
    externalAuth &&
    createExternalLogins({ ...externalAuth, fetch, identity, login, storage, removalPending })
  if (externalLogins) closeLater(externalLogins.close)
  const externalLogin = externalLogins?.welcomeLogin
  const windows = installDesktopIpc(ipc, {
    entryUrl,
    owner,
    selfCheck,
    hasPairLogin: pairLogin !== undefined,
    channels: externalLogin?.channels,
    removalPending,
    // The page has no clients for these then.
    absent: externalLogins ? [] : ['external-login', 'accounts'],
    features:
      files && picked
        ? createFeatures({
            ...accounts,
            ...picked,
            identity,
            owner,
            pairLogin,
            externalLogin,
            settingsLogin: externalLogins?.settingsLogin,
            removalPending,
            copyText,
            isDiagnostics,
            chooseFile: host.save,
            files,
            storage,
          })
        : [],
  })
  closeLater(windows.drainAccounts)
  closeLater(windows.dispose)

  const avatarScheme = accounts && createAvatarScheme({ ...accounts, ...picked, owner })

  return { accounts, identity, pairLogin, externalLogins, windows, avatarScheme, files }
}
