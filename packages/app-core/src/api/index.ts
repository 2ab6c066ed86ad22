/** The app core: what one account lives in, with its timeline. */
export {
  type AccountContextPort,
  type AppCore,
  type AppCoreEvent,
  type AppCorePorts,
  type AppLifecyclePort,
  type AppState,
  createAppCore,
  messageStateOf,
} from './create-app-core.ts'
export type { LifecycleState } from './lifecycle.ts'
export type { MessageApi, MessageCommands } from './message-api.ts'
