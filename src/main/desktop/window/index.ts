/** The program's one window. */
export { createWindowLifecycle, type WindowLifecycle } from './lifecycle.ts'
export { type MainWindowOptions, openMainWindow } from './main-window.ts'
