/*
 * Turns raw requests from a page into steps for the handle server, which keeps the open
 * conversations. `read` parses a request: an `open` names its session and packs the new thread,
 * and the rest go through `readThreadRequest`, which names a handle and what to run on it.
 */
import {
  type ChatRequest,
  type ChatScope,
  type ChatThreadHandle,
  packThread,
  parseChatRequest,
  type ThreadHandle,
} from '../../../bridge/chat/index.ts'
import {
  createHandleServer,
  type HandleServerOptions,
  type HandleStep,
  isOwnCode,
} from '../../ipc/index.ts'

/**
 * The chat requests with `execute` retyped, so that threads with other commands can use the same
 * reader.
 */
type ThreadRequest<Command> =
  | Exclude<ChatRequest, { op: 'open' | 'execute' }>
  | {
      readonly op: 'execute'
      readonly handle: string
      readonly input: { readonly requestId: string; readonly command: Command }
    }

/** What the page asks of an open conversation, whatever its kind. */
export function readThreadRequest<Command>(
  request: ThreadRequest<Command>,
): Exclude<HandleStep<ThreadHandle<unknown, Command>>, { session: unknown }> {
  const { handle } = request
  switch (request.op) {
    case 'close':
      return { close: handle }
    case 'getSnapshot':
      return { handle, run: (thread) => thread.getSnapshot() }
    case 'execute':
      return { handle, run: (thread) => thread.execute(request.input) }
    case 'targets':
      return { handle, run: (thread) => thread.targets(request.input) }
  }
}

/** The conversations that one window has open. Failures reach the page with whatever code they carry. */
export function createChatServer(
  owner: HandleServerOptions<never>['owner'],
  openChat: (scope: ChatScope) => Promise<ChatThreadHandle>,
) {
  async function open(scope: ChatScope) {
    const thread = await openChat(scope)
    // The packed members come last and so replace those of the same name in the thread.
    return { ...thread, ...packThread(thread) }
  }

  function read(raw: unknown): HandleStep<Awaited<ReturnType<typeof open>>> {
    const request = parseChatRequest(raw)
    if (request.op !== 'open') return readThreadRequest(request)
    const { scope } = request
    return { session: scope.session, open: () => open(scope) }
  }

  return createHandleServer({
    owner,
    read,
    isPublic: isOwnCode,
    otherCode: 'ERR_MESSAGES_COMMAND',
  })
}
