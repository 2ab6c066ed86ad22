/** The page's engine: its process and the pipe that drives it. */
export type { EnginePage, EngineSession } from './connection.ts'
export { ENGINE, type Engine, launchEngine } from './launch.ts'
export type { Payload } from './protocol.ts'
export { maySandbox } from './sandbox.ts'
