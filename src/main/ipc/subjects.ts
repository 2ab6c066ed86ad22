/*
 * Builds the servers for window commands, conversations and sign-in by phone on top of the shared
 * subscription server. Each brings a parser, a subject that turns the feature's own methods into
 * bridge answers, and the codes that its page may hear, with one to stand for the rest.
 * Conversations and sign-in may lack their service; their servers then refuse whatever parses as
 * unavailable.
 */
import {
  type ConversationsClient,
  type FlowSnapshot,
  type PairLoginState,
  parseConversationsRequest,
  parsePairLoginRequest,
  parseWindowRequest,
  type SnapshotChange,
} from '../../bridge/index.ts'
import { DesktopSessionError } from '../owner/index.ts'
import { DONE } from './failures.ts'
import { createSubscriptionServer } from './subscription-server.ts'
import type { WindowController } from './window-controller.ts'

/** The one sign-in by phone. Its failures are thrown with their codes. */
export interface PairLogin {
  getSnapshot(): FlowSnapshot<PairLoginState>
  subscribe(listener: (change: SnapshotChange<PairLoginState>) => void): () => void
  start(): Promise<{ readonly attemptId: string }>
  refresh(attemptId: string): Promise<{ readonly attemptId: string }>
  cancel(attemptId: string): Promise<void>
}

export const createWindowServer = (windowId: number, controller: WindowController) =>
  createSubscriptionServer({
    parse: parseWindowRequest,
    subject: {
      getSnapshot: () => ({ ok: true, value: controller.getSnapshot() }),
      subscribe: controller.subscribe,
      // `DONE` says only that the controller did not throw. A throw is caught by the server, which
      // makes a code of it.
      execute(request) {
        controller.execute(request)
        return DONE
      },
    },
    codes: ['ERR_WINDOW_CLOSED'],
    otherCode: 'ERR_WINDOW_COMMAND',
    report: (code) => console.warn('[desktop-window] request_failed', { code, windowId }),
  })

/**
 * Availability is read once, when the server is made. `getSnapshot` and `subscribe` are handed
 * over without their service, so they must not depend on `this`.
 */
export const createConversationsServer = (service?: ConversationsClient) =>
  createSubscriptionServer({
    parse: parseConversationsRequest,
    subject: service?.capability.available
      ? {
          getSnapshot: service.getSnapshot,
          subscribe: service.subscribe,
          execute: ({ command }) => service.perform(command),
        }
      : undefined,
    codes: [],
    otherCode: 'ERR_CONVERSATIONS_QUERY',
    report: (code) => console.warn('[desktop-conversations] request_failed', { code }),
  })

export const createPairLoginServer = (removalPending: () => boolean, login?: PairLogin) =>
  createSubscriptionServer({
    parse(raw) {
      // Asked again for each request and before parsing, so that a pending removal refuses reads
      // and subscriptions as well as commands. The throw happens inside the server's `handle`,
      // which turns it into a failure.
      if (removalPending()) throw new DesktopSessionError('ERR_PAIR_ALREADY_AUTHENTICATED')
      return parsePairLoginRequest(raw)
    },
    subject: login && {
      getSnapshot: () => ({ ok: true, value: login.getSnapshot() }),
      subscribe: login.subscribe,
      async execute(request) {
        if (request.operation === 'start') return { ok: true, value: await login.start() }
        // What remains is `refresh` or `cancel`, whose names are also those of the methods.
        // `cancel` resolves to nothing, so its answer is a success with an undefined value.
        const { operation, attemptId } = request
        return { ok: true, value: await login[operation](attemptId) }
      },
    },
    codes: [
      'ERR_PAIR_ATTEMPT',
      'ERR_PAIR_ALREADY_AUTHENTICATED',
      'ERR_PAIR_CONNECTION',
      'ERR_PAIR_CREATE',
      'ERR_DESKTOP_STOPPED',
    ],
    otherCode: 'ERR_PAIR_COMMAND',
    report: (code) => console.warn('[desktop-pair] request_failed', { code }),
  })
