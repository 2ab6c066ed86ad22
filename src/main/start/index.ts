/** From the start of the program to its end. */
export { runDesktop } from './run-desktop.ts'
