/** Where the page's requests come in, and the servers that several features share. */
export { DONE, failure, publicCode } from './failures.ts'
export {
  createHandleServer,
  type Flow,
  type HandleServerOptions,
  type HandleStep,
} from './handle-server.ts'
export type { WindowServer } from './ports.ts'
export {
  type DesktopIpcPorts,
  type DesktopWindow,
  installDesktopIpc,
  type WindowFeature,
  type WindowServers,
} from './registry.ts'
export { createSubscriptionServer } from './subscription-server.ts'
export { createProductWindow, type WindowController } from './window-controller.ts'
