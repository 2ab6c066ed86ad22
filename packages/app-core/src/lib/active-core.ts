import { AppCoreError } from './errors.ts'
import type { ConfigPort } from './services.ts'

export type TraceFields = Readonly<Record<string, unknown>>

export interface LogPort {
  trace(event: string, fields?: TraceFields): void
}

export interface ActiveCorePorts {
  readonly config: ConfigPort
  readonly log: LogPort
  readonly translate?: (text: string) => string
}

let active: { owner: unknown; ports: ActiveCorePorts } | undefined

/** Code that is made before a core starts reads its configuration and log here at the time of use. */
export function activate(owner: unknown, ports: ActiveCorePorts): void {
  if (active && active.owner !== owner) {
    console.warn(
      '[app-core] 已有另一个活动实例,被新实例接管(热重载或重复 createAppCore().start());旧实例的网关环境已失效',
    )
  }
  active = { owner, ports }
}

/** An instance that was taken over cannot clear its successor. */
export function deactivate(owner: unknown): boolean {
  if (!active || active.owner !== owner) return false
  active = undefined
  return true
}

export function coreConfig(): ConfigPort {
  if (!active) {
    throw new AppCoreError(
      'ERR_CORE_NOT_STARTED',
      '读取配置前必须先 createAppCore(ports).start();检查应用 bootstrap 是否已执行',
    )
  }
  return active.ports.config
}

/** A trace reaches the log of whichever core is active by then, and never fails its caller. */
export const coreLog = (): LogPort => ({
  trace(event, fields) {
    try {
      active?.ports.log.trace(event, fields)
    } catch (error) {
      console.warn('[app-core] LogPort.trace 抛错,已忽略', event, error)
    }
  },
})

export const coreTranslate = (): ((text: string) => string) =>
  active?.ports.translate ?? ((text) => text)
