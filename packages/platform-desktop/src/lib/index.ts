/** What several adapters need. */
export { CodeError } from './code-error.ts'
export { writeNewFile } from './new-file.ts'
