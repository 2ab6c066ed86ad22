/** Protocol messages that the account's devices and the call service share. */
export {
  AccountSyncNotice,
  AccountSyncScope,
  accountSyncScopeFromJSON,
  accountSyncScopeToJSON,
} from './account-sync.ts'
export {
  CallMediaType,
  CallResult,
  CallTerminal,
  callMediaTypeFromJSON,
  callMediaTypeToJSON,
  callResultFromJSON,
  callResultToJSON,
  TerminalSource,
  terminalSourceFromJSON,
  terminalSourceToJSON,
} from './call-terminal.ts'
export { DeviceIdentity } from './device-identity.ts'
export { InviteWindow } from './invite-window.ts'
