/** What several adapters need. */
export { CodeError } from './code-error.ts'
