// The program as it is, with a port through which a test drives its page.
import { runDesktop } from '../../src/main/start/index.ts'

runDesktop(import.meta.dirname, ['--remote-debugging-port=0'])
