/*
 * Runs the requests of the self-check page against the desktop API and keeps what comes back in
 * one store. Apart from close, the returned methods go through one wrapper, which drops a call
 * while another runs, sets busy around the work and turns a failure into a code. Subscribed events
 * arrive beside that and may change the store in the middle of an action.
 */
import type {
  ApplicationEvent,
  ApplicationIdentity,
  ApplicationSnapshot,
  DesktopClient,
  SelfCheckSnapshot,
} from '../../bridge/index.ts'
import { createStore } from '../state/index.ts'

export interface FoundationState {
  readonly snapshot?: ApplicationSnapshot
  readonly identity?: ApplicationIdentity
  readonly check?: SelfCheckSnapshot
  readonly connected: boolean
  readonly subscribed: boolean
  /** How many the subscription has brought. */
  readonly events: number
  readonly busy: boolean
  /** The last failure's code, or empty. */
  readonly error: string
}

/**
 * Named as undefined so that an update overwrites the old values. The last self-check is not among
 * them and outlives a disconnect.
 */
const FORGOTTEN = { snapshot: undefined, identity: undefined }

const codeOf = (error: unknown): string => {
  const message = error instanceof Error ? error.message : ''
  // The whole message must be a code: ERR_STALE_SESSION passes, while "it broke" becomes the
  // general one. Free text thus reaches neither the log nor the page.
  return /^ERR_[A-Z0-9_]+$/.test(message) ? message : 'ERR_SELF_CHECK_REQUEST'
}

export type FoundationCheck = ReturnType<typeof createFoundationCheck>

/** Asks the main process what the operator wants to know, one question at a time. */
export function createFoundationCheck(api: DesktopClient) {
  const view = createStore<FoundationState>({
    connected: false,
    subscribed: false,
    events: 0,
    busy: false,
    error: '',
  })
  let release: (() => void) | undefined
  let closed = false

  function update(change: Partial<FoundationState>): void {
    if (!closed) view.update(change)
  }

  const action = (work: () => Promise<void>) => async (): Promise<void> => {
    // A call made meanwhile is dropped, not queued. Nothing is awaited between this check and
    // setting busy, so two calls cannot both pass.
    if (view.get().busy) return
    update({ busy: true, error: '' })
    try {
      await work()
    } catch (error) {
      const code = codeOf(error)
      console.warn('[self-check-ui] request_failed', { code })
      update({ error: code, connected: false })
    }
    update({ busy: false })
  }

  function receive(event: ApplicationEvent): void {
    const events = view.get().events + 1
    if (event.kind === 'snapshot') update({ events, snapshot: event.snapshot, connected: true })
    else update({ events, ...FORGOTTEN, connected: false })
  }

  function unsubscribe(): void {
    release?.()
    release = undefined
    update({ subscribed: false })
  }

  const selfCheck = (operation: 'clearSelfCheck' | 'verifySelfCheck' | 'writeSelfCheck') =>
    action(async () => {
      const check = await api[operation]()
      // An answer that carries a code is still an answer: the error is shown, yet the connection
      // counts as up.
      update({ check, error: check.code ?? '', connected: true })
    })

  return {
    view,

    refresh: action(async () => {
      // The three are stored together after the last answer. If one fails, what was shown before
      // stays.
      const snapshot = await api.getSnapshot()
      const identity = await api.getIdentity()
      const check = await api.getSelfCheck()
      update({ snapshot, identity, check, connected: true })
    }),

    subscribe: action(async () => {
      // A second subscription would overwrite release, and nothing could end the first.
      if (release) return
      release = await api.subscribe(receive)
      update({ subscribed: true })
    }),

    unsubscribe: action(async () => unsubscribe()),

    disconnect: action(async () => {
      // Comes before the request, so the subscription is let go even if disconnecting fails.
      unsubscribe()
      await api.disconnect()
      update({ ...FORGOTTEN, connected: false })
    }),

    write: selfCheck('writeSelfCheck'),
    verify: selfCheck('verifySelfCheck'),
    clear: selfCheck('clearSelfCheck'),

    /** The page goes away, and with it the main process drops what it has asked for. */
    close(): void {
      // From here on update does nothing, so late answers and events leave the store as it is.
      closed = true
    },
  }
}
