/*
 * Builds the window object that the page sees. Its commands and its subscription share one call
 * function, and with it one error code and one warning, while changes of the window arrive through
 * the transport's listen.
 */
import { createSubscription } from '../clients/subscription.ts'
import { createCall, type Transport } from '../clients/transport.ts'
import type { BridgeWorld } from '../clients/world.ts'
import type { WindowClient, WindowSnapshot } from './window.ts'

function createWindowClient(transport: Transport): WindowClient {
  const code = 'ERR_WINDOW_TRANSPORT'
  // Logs the name of the operation but not the value sent with it.
  const call = createCall(transport, code, ({ operation }) =>
    console.warn('[desktop-window] transport_failed', { code, operation }),
  )

  return {
    capability: { available: true },
    getSnapshot: () => call({ operation: 'getSnapshot' }),
    minimize: () => call({ operation: 'minimize' }),
    setMaximized: (value) => call({ operation: 'setMaximized', value }),
    setFullScreen: (value) => call({ operation: 'setFullScreen', value }),
    closeWindow: () => call({ operation: 'closeWindow' }),
    subscribe: createSubscription<WindowSnapshot>({
      call,
      listen: transport.listen,
      area: 'desktop-window',
    }),
  }
}

export const exposeWindow = ({ open }: BridgeWorld) => ({
  desktopWindow: createWindowClient(open('window')),
})
