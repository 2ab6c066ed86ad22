/** Messages as they travel between devices, relays and stores. */
export { Reader } from './reader.ts'
export { Writer } from './writer.ts'
