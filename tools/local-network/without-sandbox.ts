// The program for a container that keeps its page from having a sandbox. By itself, it refuses to run there.
import { runDesktop } from '../../src/main/start/index.ts'

runDesktop(import.meta.dirname, { engineSwitches: ['--no-sandbox'] })
