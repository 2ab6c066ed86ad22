/** The window's contents: one guarded page with its bridge. */
export { createIpc, type IpcHub } from './ipc.ts'
export type { HandleNote } from './notes.ts'
export { type PageOptions, ProgramPage } from './page.ts'
export type { RequestRules } from './requests.ts'
