/** The program as tests run it: whole below the window, on a network of this machine. */
export { type Installation, install } from './installation.ts'
export { immortal, type Life, mortal } from './life.ts'
export { createDisk, type Disk } from './storage.ts'
