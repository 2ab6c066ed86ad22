/** The check of the installation's storage, which the diagnostics page drives. */
export { createSelfCheckHost } from './host.ts'
export { type SelfCheck, SelfCheckError } from './self-check.ts'
