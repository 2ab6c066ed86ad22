/** Where the page's requests come in, and the servers that several features share. */
export { createChatServer } from './chat-server.ts'
export { DONE, failure, publicCode } from './failures.ts'
export {
  createHandleServer,
  type Flow,
  type HandleServerOptions,
  type HandleStep,
} from './handle-server.ts'
export type { ExternalLoginFlow, PairLogin } from './logins.ts'
export type { WindowServer } from './ports.ts'
export {
  type DesktopIpcPorts,
  type DesktopWindow,
  installDesktopIpc,
  type WindowServers,
} from './registry.ts'
export { createProductWindow, type WindowController } from './window-controller.ts'
