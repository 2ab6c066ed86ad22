import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { createServerClock } from '@quorl/app-core/gateways'
import { createDesktopAvatarFileSystem } from '@quorl/platform-desktop/files'
import { registerAppLinks } from '@quorl/platform-desktop/login'
import { createDesktopSqlDriver } from '@quorl/platform-desktop/sql'
import { createDesktopWaku } from '@quorl/platform-desktop/waku'
import type { Shell, ShellWindow, SystemName } from '../../shell/index.ts'
import { createImagePickers } from '../account/avatars/index.ts'
import { desktopTrace, installDesktopLog } from '../desktop/log/index.ts'
import { createDesktopPlatform } from '../desktop/platform/index.ts'
import {
  installPrivateCa,
  readPrivateCa,
  rendererFiles,
  secureSession,
} from '../desktop/security/index.ts'
import { createSelfCheckHost } from '../desktop/self-check/index.ts'
import { readDesktopServices } from '../desktop/services/index.ts'
import { createDesktopStorage, prepareAccountDatabaseDirectory } from '../desktop/storage/index.ts'
import { createWindowLifecycle, openMainWindow } from '../desktop/window/index.ts'
import { createNativeFileHost, installMediaProtocol } from '../features/media/index.ts'
import { createProductWindow } from '../ipc/index.ts'
import { createActivation } from './activation.ts'
import { createLogExport } from './export-log.ts'
import { featureSwitches } from './features.ts'
import { createMenus } from './menus.ts'
import { openLog, readBuildInfo } from './open-log.ts'
import { createProgram, type ProgramPorts } from './program.ts'
import { createQuit } from './quit.ts'
import { tellFailure } from './tell-failure.ts'
import { openTray, readIcon } from './tray.ts'

export interface ProgramOptions extends Pick<ProgramPorts, 'web'> {
  readonly shell: Shell
  readonly platform: SystemName
  readonly profile: string
  /** The folder that the build has made. */
  readonly program: string
  readonly useTray: boolean
  readonly isDiagnostics: boolean
}

/** Messages wait no longer than this for a page that is slow to draw, or never does. */
const FIRST_SCREEN_MS = 2000

/** Makes everything that lives as long as the program, and says in which order it is closed. */
export async function openProgram(options: ProgramOptions): Promise<void> {
  const { shell, platform, profile, program, useTray, isDiagnostics, web } = options
  const authority = readPrivateCa(program)
  if (authority) installPrivateCa(authority)
  const databases = prepareAccountDatabaseDirectory(profile)
  const log = openLog(profile, program, shell)
  const services = await readDesktopServices(profile, program)

  // Nothing waits from here to the window, so a quit finds all of it there or none.
  const lifecycle = createWindowLifecycle(openWindow)
  const activation = createActivation(shell, lifecycle)
  const quit = createQuit(shell, lifecycle)
  quit.closeLater(() => log.flush())
  quit.releaseAtEnd(() => installDesktopLog(), lifecycle.dispose, activation.appLinks.dispose)
  shell.on('allClosed', () => console.info('[desktop] all_windows_closed'))

  const { installed = false } = readBuildInfo(program)
  console.info('[desktop] app_links', registerAppLinks(shell.system, installed))

  const storage = createDesktopStorage(profile, shell.safe, platform)
  quit.closeLater(storage.close)
  const desktop = createDesktopPlatform(shell, activation.activate)
  quit.closeLater(desktop.close)
  const selfCheck = createSelfCheckHost(profile, program, shell.safe)
  quit.closeLater(selfCheck.close)
  const firstScreen = Promise.withResolvers<void>()
  setTimeout(firstScreen.resolve, FIRST_SCREEN_MS)
  const page = isDiagnostics ? 'diagnostics.html' : 'page.html'
  const entryUrl = pathToFileURL(join(program, page)).href
  const { appLinks } = activation
  const { openUrl, proxyFor } = shell.system
  const { accounts, identity, externalLogins, windows, avatarScheme, files } = createProgram({
    config: services,
    storage,
    createSqlDriver: () => createDesktopSqlDriver({ directory: databases }),
    network: { clock: createServerClock(), fetch, createWaku: createDesktopWaku },
    web,
    avatars: { fileSystem: createDesktopAvatarFileSystem(join(profile, 'avatars')) },
    mediaDirectory: join(profile, 'chat-media'),
    ...desktop.ports,
    platform,
    isDiagnostics,
    firstScreen: firstScreen.promise,
    ipc: shell.ipc,
    entryUrl,
    selfCheck,
    externalAuth: isDiagnostics ? undefined : { appLinks, openUrl, proxyFor },
    setBadge: shell.setBadge,
    copyText: shell.clipboard.writeText,
    fileHost: createNativeFileHost(shell, () => lifecycle.window?.page),
    avatarPickers: createImagePickers({
      dialogs: shell.dialogs,
      openPage: () => lifecycle.window?.page,
    }),
    fileDirectory: join(profile, 'quorl-file-media'),
    closeLater: quit.closeLater,
  })
  quit.closeLater(desktop.beginQuit)
  const pageFiles = rendererFiles(program)
  secureSession(shell.session, pageFiles, avatarScheme?.allowed, files?.allowedResource)
  if (avatarScheme) shell.session.handleScheme('quorl-avatar', avatarScheme.handle)
  if (files) installMediaProtocol(shell.session, files)

  const icon = readIcon(program)
  const exportLog = createLogExport(shell.dialogs, log)
  const menus = createMenus(platform, {
    activate: activation.activate,
    exportLog,
    quit: shell.quit,
  })

  function openWindow(): ShellWindow {
    const window = openMainWindow({
      shell,
      platform,
      log,
      lifecycle,
      program,
      entryUrl,
      isDiagnostics,
      isQuitting: () => quit.hasBegun,
      tellFailure: (error) => tellFailure(profile, error),
      icon,
      menu: menus.application,
      switches: [
        ...(accounts ? featureSwitches(isDiagnostics) : []),
        ...(externalLogins ? [...externalLogins.switches, '--quorl-accounts'] : []),
        ...(isDiagnostics ? ['--quorl-diagnostics'] : []),
      ],
    })
    desktop.attachWindow(window)
    windows.attach(
      window.page,
      createProductWindow(window, platform, () => lifecycle.closeBehavior),
    )
    return window
  }

  async function offerTray(): Promise<boolean> {
    const tray = useTray && (await openTray(shell, platform, icon, menus.tray, activation.activate))
    if (!tray) return false
    quit.releaseAtEnd(tray.destroy)
    lifecycle.setTray(tray.isShown)
    return true
  }

  // Its page draws while the account comes back, which may take the keyring's password first.
  lifecycle.ensure().once('ready', () => {
    firstScreen.resolve()
    activation.begin()
  })
  const offered = offerTray()
  await shell.ready
  try {
    await identity.initialize()
  } catch (error) {
    if (quit.hasBegun) return // nobody waits for the account any more
    await tellFailure(profile, error, shell.safe)
    throw error
  }
  const tray = await offered
  activation.begin() // also for a page that has drawn nothing
  desktopTrace('log', { msg: 'runtime.ready', tray })
  const core = identity.owner.session().account === null ? 'unauthenticated' : 'account'
  const versions = { platform, shell: shell.versions.shell }
  console.info('[desktop] runtime_ready', { ...versions, tray, core })
}
