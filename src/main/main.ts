/*
 * Starts the desktop program with the directory of this module.
 */
import { runDesktop } from './start/index.ts'

runDesktop(import.meta.dirname)
