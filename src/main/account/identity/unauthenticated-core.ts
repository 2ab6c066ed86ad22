import { type AppCore, type AppCorePorts, createAppCore } from '@quorl/app-core/api'
import type { ConfigPort } from '@quorl/app-core/lib'
import { desktopCoreLog } from '../../desktop/log/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'

/** What every core gets of the desktop. Without a service network there is no configuration. */
export type PlatformPorts = Omit<AppCorePorts, 'account' | 'config' | 'log'> &
  Partial<Pick<AppCorePorts, 'config'>>

const unavailable = (): never => {
  throw new DesktopSessionError('ERR_CAPABILITY_UNAVAILABLE')
}

const NO_SERVICES: ConfigPort = {
  get proverBaseUrl() {
    return unavailable()
  },
  get nameBaseUrl() {
    return unavailable()
  },
  get thresholdSrvName() {
    return unavailable()
  },
  get storeSwarm0Url() {
    return unavailable()
  },
  get storeSwarm1Url() {
    return unavailable()
  },
}

/** Stands in while nobody is signed in. */
export const createUnauthenticatedCore = (ports: PlatformPorts): AppCore =>
  createAppCore({
    config: NO_SERVICES,
    ...ports,
    log: desktopCoreLog,
    account: { currentDid: () => null, onChange: () => () => {} },
  })
