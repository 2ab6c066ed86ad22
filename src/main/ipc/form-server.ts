import type {
  BridgeResult,
  DesktopSession,
  ErrorCode,
  FlowSnapshot,
  SnapshotChange,
} from '../../bridge/index.ts'
import type { AvatarFlow } from '../account/avatars/index.ts'
import { failure } from './failures.ts'
import {
  createHandleServer,
  type Flow,
  type HandleServerOptions,
  type HandleStep,
} from './handle-server.ts'
import type { WindowServer } from './ports.ts'

/** What a form is at the main process. The page follows its snapshots and sends it commands. */
export interface FormFlow<Command = never> {
  /** Begins to watch and to load, once the page may hear of it. */
  start(): void | Promise<void>
  snapshot(): FlowSnapshot<unknown>
  execute(
    requestId: string,
    command: Command,
  ): BridgeResult<unknown> | Promise<BridgeResult<unknown>>
  close(): void
  /** For a form with a picture. The server closes it with the form. */
  readonly avatars?: AvatarFlow
  /** Whether it is writing, so that no picture can be chosen. */
  busy?(): boolean
  /** Throws where no picture can be chosen. Gives another value for each time that one can. */
  assertCanPickAvatar?(): unknown
}

/** What the page asks, as its validator gives it, and "run" for what a channel has besides. */
export type FormRequest<Input, Command, F> =
  | { readonly op: 'open'; readonly input: Input }
  | { readonly op: 'getSnapshot' | 'close'; readonly handle: string }
  | { readonly op: 'catalog' | 'pick'; readonly handle: string }
  | { readonly op: 'release'; readonly handle: string; readonly grant: string }
  | {
      readonly op: 'execute'
      readonly handle: string
      readonly input: { readonly requestId: string; readonly command: Command }
    }
  | {
      readonly op: 'run'
      readonly handle: string
      run(flow: F): BridgeResult<unknown> | Promise<BridgeResult<unknown>>
    }

/** What a flow is given of the handle that it is opened for. */
export interface FormHandle {
  /**
   * Throws once the session or the handle is over. Whatever waited looks here before it goes on, but
   * for what must be finished though the form is closed: that asks the owner for the session alone.
   */
  assertForm(): void
  emit(change: SnapshotChange<unknown>): void
}

export interface FormServerOptions<Input, Command, F> {
  readonly owner: HandleServerOptions<never>['owner']
  parse(raw: unknown): FormRequest<Input, Command, F>
  open(input: Input, handle: FormHandle): F | Promise<F>
  /** For failures whose own code the page is not told. What a flow answers passes as it is. */
  readonly fallbackCode: ErrorCode
  readonly codes?: readonly ErrorCode[]
  readonly area?: string
  /** The window has one form at a time: opening the next ends it. */
  readonly isSingle?: boolean
}

export interface FormServer<Input, F> extends WindowServer {
  /** The first answer that one of the open forms has, for features that build on this one. */
  findInOpenForms<T>(resolve: (input: Input, flow: F) => T | undefined): T | undefined
}

interface Form<Input, F> extends Flow {
  readonly input: Input
  readonly flow: F
  isPicking: boolean
}

const FORM_CODES: readonly ErrorCode[] = [
  'ERR_IPC_ARGUMENT',
  'ERR_STALE_SESSION',
  'ERR_UNAUTHENTICATED',
  'ERR_FORBIDDEN',
  'ERR_INVALID_STATE',
  'ERR_DESKTOP_STOPPED',
  'ERR_BUSY',
  'ERR_CAPABILITY_UNAVAILABLE',
  'ERR_FILE_GRANT',
  'ERR_FILE_UNAVAILABLE',
  'ERR_GROUP_NOT_FOUND',
  'ERR_NOT_MEMBER',
  'ERR_CURSOR_INVALID',
  'ERR_MESSAGES_LOAD',
]

/** The forms of one kind that a window has open. */
export function createFormServer<
  Input extends { readonly session: DesktopSession },
  Command,
  F extends FormFlow<Command>,
>(options: FormServerOptions<Input, Command, F>): FormServer<Input, F> {
  const { owner, parse, open, fallbackCode, isSingle = false } = options
  const { codes = FORM_CODES, area = 'desktop-form' } = options
  const forms = new Set<Form<Input, F>>()

  async function openForm(input: Input, assertForm: () => void): Promise<Form<Input, F>> {
    let tell: FormHandle['emit'] = () => {}
    const flow = await open(input, { assertForm, emit: (change) => tell(change) })
    const form: Form<Input, F> = {
      input,
      flow,
      isPicking: false,
      getSnapshot: async () => ({ ok: true, value: flow.snapshot() }),
      async subscribe(listener) {
        forms.add(form)
        tell = listener
        await flow.start()
        return () => {}
      },
      close() {
        forms.delete(form)
        flow.close()
        flow.avatars?.close()
      },
    }
    return form
  }

  /** A form may end or change while the user looks for a file, which then belongs to nobody. */
  async function pick(form: Form<Input, F>, avatars: AvatarFlow): Promise<BridgeResult<unknown>> {
    const { flow } = form
    if (form.isPicking) return failure('ERR_BUSY')
    const edit = flow.assertCanPickAvatar?.()
    form.isPicking = true
    const answer = await avatars.pick().finally(() => {
      form.isPicking = false
    })
    let isTaken = false
    try {
      isTaken = flow.assertCanPickAvatar?.() === edit
    } finally {
      const picked = answer.ok && answer.value.kind === 'selected' && answer.value.avatar
      if (picked && !isTaken) avatars.release(picked.grant)
    }
    return isTaken ? answer : failure('ERR_INVALID_STATE')
  }

  function chooseAvatar(
    form: Form<Input, F>,
    request: Extract<FormRequest<Input, Command, F>, { op: 'catalog' | 'pick' | 'release' }>,
  ): BridgeResult<unknown> | Promise<BridgeResult<unknown>> {
    const { flow } = form
    const { avatars } = flow
    if (!avatars) return failure('ERR_CAPABILITY_UNAVAILABLE')
    if (flow.busy?.()) return failure('ERR_BUSY')
    if (request.op === 'release') return avatars.release(request.grant)
    if (request.op === 'pick') return pick(form, avatars)
    flow.assertCanPickAvatar?.()
    return avatars.catalog()
  }

  function read(raw: unknown): HandleStep<Form<Input, F>> {
    const request = parse(raw)
    if (request.op === 'open') {
      const { input } = request
      return { session: input.session, open: (assertOpen) => openForm(input, assertOpen) }
    }
    const { handle } = request
    switch (request.op) {
      case 'close':
        return { close: handle }
      case 'getSnapshot':
        return { handle, run: (form) => form.getSnapshot() }
      case 'execute': {
        const { requestId, command } = request.input
        return { handle, run: async ({ flow }) => flow.execute(requestId, command) }
      }
      case 'run':
        return { handle, run: async ({ flow }) => request.run(flow) }
      default:
        return { handle, run: async (form) => chooseAvatar(form, request) }
    }
  }

  const server = createHandleServer({
    owner,
    read,
    isPublic: (code) => codes.includes(code),
    otherCode: fallbackCode,
    isSingle,
    area,
  })

  return {
    ...server,
    findInOpenForms(resolve) {
      for (const { input, flow } of forms) {
        const found = resolve(input, flow)
        if (found !== undefined) return found
      }
      return undefined
    },
  }
}
