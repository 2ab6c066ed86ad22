import { MessageState } from '../domains/message/timeline/index.ts'
import {
  type ActiveCorePorts,
  AppCoreError,
  activate,
  coreLog,
  createListeners,
  deactivate,
  messageOf,
} from '../lib/index.ts'
import { Lifecycle, type LifecycleState } from './lifecycle.ts'
import { createMessageApi, type MessageApi } from './message-api.ts'

export interface AccountContextPort {
  currentDid(): string | null
  onChange(listener: (did: string | null) => void): () => void
}

export type AppState = 'active' | 'inactive' | 'background'

export interface AppLifecyclePort {
  state(): AppState
  onChange(listener: (state: AppState) => void): () => void
}

/** All of it becomes the process's core environment when the core starts. */
export interface AppCorePorts extends ActiveCorePorts {
  /** The services' time, by which rows are dated and named. */
  readonly serverTimeNow: () => number
  readonly account?: AccountContextPort
  readonly lifecycle?: AppLifecyclePort
}

export type AppCoreEvent = 'started' | 'stopped'

export interface AppCore {
  readonly messages: MessageApi
  readonly state: LifecycleState
  start(): void
  stop(): Promise<void>
  on(event: AppCoreEvent, callback: () => void): () => void
  currentDid(): string | null
  onAccountChange(callback: (did: string | null) => void): () => void
  appState(): AppState
  onLifecycleChange(callback: (state: AppState) => void): () => void
  addDisposer(name: string, dispose: () => unknown): () => Promise<void>
}

const states = new WeakMap<object, MessageState>()

/** For what builds the timeline's flows; everybody else uses the core's own surface. */
export function messageStateOf(core: object): MessageState {
  const state = states.get(core)
  if (state) return state
  throw new AppCoreError('ERR_CORE_PORT_MISSING', 'message state is not owned by this core')
}

function required<Port>(port: Port | undefined, detail: string): Port {
  if (port) return port
  throw new AppCoreError('ERR_CORE_PORT_MISSING', detail)
}

/** What one account, or nobody, lives in. Another account takes another core. */
export function createAppCore(ports: AppCorePorts): AppCore {
  const owner = {}
  const listenersOf = (event: AppCoreEvent) =>
    createListeners<[]>((error) => {
      console.warn(`[app-core] 事件「${event}」的监听器抛错,已忽略`, error)
      coreLog().trace('core.listener_failed', { event, message: messageOf(error) })
    })
  const listeners = { started: listenersOf('started'), stopped: listenersOf('stopped') }
  const state = new MessageState(ports)

  const lifecycle = new Lifecycle({
    onStart() {
      activate(owner, ports)
      listeners.started.emit()
    },
    onStopped() {
      listeners.stopped.emit()
      deactivate(owner)
    },
    onDisposeFailed(name, error) {
      console.warn(`[app-core] 释放资源「${name}」失败`, error)
      coreLog().trace('core.dispose_failed', { name, message: messageOf(error) })
    },
  })

  const account = () =>
    required(ports.account, '装配时未提供 account 端口(AccountContextPort),无法读取 / 订阅账号')
  const application = () =>
    required(
      ports.lifecycle,
      '装配时未提供 lifecycle 端口(AppLifecyclePort),无法读取 / 订阅前后台状态',
    )

  /** Lasts until the core stops, if nobody ends it earlier. */
  function follow(name: string, subscribe: () => () => void): () => void {
    let unsubscribe = () => {}
    const release = lifecycle.addDisposer(name, () => unsubscribe())
    unsubscribe = subscribe()
    return () => void release()
  }

  const core: AppCore = {
    messages: createMessageApi(state),
    get state() {
      return lifecycle.state
    },
    start: () => lifecycle.start(),
    stop: () => lifecycle.stop(),
    on: (event, callback) => listeners[event].add(callback),
    currentDid: () => account().currentDid(),
    onAccountChange(callback) {
      const port = account()
      return follow('account.onChange', () => port.onChange(callback))
    },
    appState: () => application().state(),
    onLifecycleChange(callback) {
      const port = application()
      return follow('lifecycle.onChange', () => port.onChange(callback))
    },
    addDisposer: (name, dispose) => lifecycle.addDisposer(name, dispose),
  }
  states.set(core, state)
  return core
}
