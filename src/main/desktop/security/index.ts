/** What a page may load, and whom the program trusts. */
export { installPrivateCa, readPrivateCa } from './private-ca.ts'
export { rendererFiles } from './renderer-files.ts'
export { type ResourceCheck, secureSession } from './secure-session.ts'
