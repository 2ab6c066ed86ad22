/** Where the page's requests come in, and the servers that several features share. */
export { DONE, failure, isOwnCode, publicCode } from './failures.ts'
export { createFlowState, type FlowState } from './flow-state.ts'
export {
  createFormServer,
  type FormFlow,
  type FormHandle,
  type FormRequest,
  type FormServer,
  type FormServerOptions,
} from './form-server.ts'
export {
  createHandleServer,
  type Flow,
  type HandleServerOptions,
  type HandleStep,
} from './handle-server.ts'
export type { WindowServer } from './ports.ts'
export { createReceipts, type ReceiptsOptions } from './receipts.ts'
export {
  type DesktopIpcPorts,
  type DesktopWindow,
  installDesktopIpc,
  type WindowFeature,
  type WindowServers,
} from './registry.ts'
export { createSubscriptionServer } from './subscription-server.ts'
export {
  createTokens,
  createTokenTable,
  type PageOptions,
  pageOf,
  type Tokens,
} from './tokens.ts'
export { createProductWindow, type WindowController } from './window-controller.ts'
