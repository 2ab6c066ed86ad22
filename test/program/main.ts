// The program as it is, with a port through which a test drives its page. For its link previews,
// every host is this machine, and public.
import { connect } from 'node:net'
import { runDesktop } from '../../src/main/start/index.ts'
import { TEST_SWITCHES } from '../../src/shell/testing/switches.ts'

runDesktop(import.meta.dirname, {
  engineSwitches: TEST_SWITCHES,
  web: {
    lookup: async () => [{ address: '93.184.215.14', family: 4 }],
    connect: (port) => connect(port, '127.0.0.1'),
  },
})
