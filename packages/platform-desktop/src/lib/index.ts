/** What several adapters need. */
export { CodeError } from './code-error.ts'
export { createListeners, type Listeners } from './listeners.ts'
