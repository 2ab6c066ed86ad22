/*
 * Puts a window's controller behind a subscription server, which gets the parser for its requests,
 * answers in the form of results, and a report that logs a failure's code with the window's id.
 */
import { parseWindowRequest } from '../../bridge/index.ts'
import { DONE } from './failures.ts'
import { createSubscriptionServer } from './subscription-server.ts'
import type { WindowController } from './window-controller.ts'

export const createWindowServer = (windowId: number, controller: WindowController) =>
  createSubscriptionServer({
    parse: parseWindowRequest,
    subject: {
      getSnapshot: () => ({ ok: true, value: controller.getSnapshot() }),
      subscribe: controller.subscribe,
      execute(request) {
        // Gives nothing back and throws when the window is closed, so DONE is reached only without
        // an error.
        controller.execute(request)
        return DONE
      },
    },
    codes: ['ERR_WINDOW_CLOSED'],
    otherCode: 'ERR_WINDOW_COMMAND',
    report: (code) => console.warn('[desktop-window] request_failed', { code, windowId }),
  })
