// The program for a container that allows no sandbox. By itself, it refuses to run there.
import { runDesktop } from '../../src/main/start/index.ts'
import { maySandbox } from '../../src/shell/engine/index.ts'

// The folder that it was built into may be shared with a machine that allows one.
runDesktop(import.meta.dirname, { engineSwitches: maySandbox() ? [] : ['--no-sandbox'] })
