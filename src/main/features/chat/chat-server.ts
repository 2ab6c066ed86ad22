import {
  type ChatScope,
  type ChatThreadHandle,
  packThread,
  parseChatRequest,
} from '../../../bridge/chat/index.ts'
import { createHandleServer, type HandleServerOptions, type HandleStep } from '../../ipc/index.ts'

/** The conversations that one window has open. Failures reach the page with whatever code they carry. */
export function createChatServer(
  owner: HandleServerOptions<never>['owner'],
  openChat: (scope: ChatScope) => Promise<ChatThreadHandle>,
) {
  async function open(scope: ChatScope) {
    const thread = await openChat(scope)
    return { ...thread, ...packThread(thread) }
  }

  function read(raw: unknown): HandleStep<Awaited<ReturnType<typeof open>>> {
    const request = parseChatRequest(raw)
    if (request.op === 'open') {
      const { scope } = request
      return { session: scope.session, open: () => open(scope) }
    }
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

  return createHandleServer({
    owner,
    read,
    isPublic: (code) => /^ERR_[A-Z_]+$/.test(code),
    otherCode: 'ERR_MESSAGES_COMMAND',
  })
}
