import { maySandbox } from '../engine/index.ts'

/** With a port for whoever drives the page, and without a sandbox only where nobody can make one. */
export const TEST_SWITCHES = [
  '--remote-debugging-port=0',
  ...(maySandbox() ? [] : ['--no-sandbox']),
]
