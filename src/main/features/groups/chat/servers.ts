/*
 * Answers one window's requests about its group chats and about the media shared in them. A raw
 * request is parsed into a step for the handle server: opening gives a handle to a thread, and
 * later requests name that handle. The opened threads also stand in a set, which the two resolvers
 * go through when somebody asks about a sender or a message. The media server keeps no threads
 * itself but gets one from the chat server by its handle, so the chat has to be open first.
 */
import { type ChatScope, packThread } from '../../../../bridge/chat/index.ts'
import {
  type GroupMediaRequest,
  parseGroupChatRequest,
  parseGroupMediaRequest,
} from '../../../../bridge/groups/index.ts'
import type { BridgeResult, ErrorCode } from '../../../../bridge/index.ts'
import { sameSession } from '../../../../bridge/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import {
  createFormServer,
  createHandleServer,
  DONE,
  type FormRequest,
  failure,
  type HandleServerOptions,
  type HandleStep,
  isOwnCode,
  publicCode,
} from '../../../ipc/index.ts'
import { readThreadRequest } from '../../chat/index.ts'
import type { ChatFiles } from '../../media/index.ts'
import type { GroupMediaFlow } from './group-media.ts'
import type { GroupThread } from './group-thread.ts'

type Owner = HandleServerOptions<never>['owner']

const MENTION_CODES: readonly ErrorCode[] = [
  'ERR_ARGUMENT',
  'ERR_BUSY',
  'ERR_CURSOR_INVALID',
  'ERR_FORBIDDEN',
  'ERR_GROUP_ROSTER',
  'ERR_INVALID_STATE',
  'ERR_STALE_SESSION',
]

/**
 * Turns a rejected mention request into a failed result. The list above decides which codes may go
 * out as they are, and ERR_GROUP_ROSTER is the fallback.
 */
async function answered<T>(work: Promise<T>): Promise<BridgeResult<T>> {
  try {
    // The await has to stand inside the try: a promise handed on unawaited would reject past the
    // catch.
    return { ok: true, value: await work }
  } catch (error) {
    return failure(publicCode(error, (code) => MENTION_CODES.includes(code), 'ERR_GROUP_ROSTER'))
  }
}

export type GroupChatServer = ReturnType<typeof createGroupChatServer>

/** The groups that one window has open, and whom can be named in each. */
export function createGroupChatServer(
  owner: Owner,
  openGroup: (scope: ChatScope, language?: string) => Promise<GroupThread>,
) {
  const threads = new Set<GroupThread>()

  async function open(scope: ChatScope, language?: string) {
    const thread = await openGroup(scope, language)
    // Added only once the group has opened, so a failed opening leaves nothing in the set.
    threads.add(thread)
    // The order matters: close comes last and so replaces a close from either spread. Without
    // that, a closed thread would stay in the set and still be asked.
    return {
      ...thread,
      ...packThread(thread),
      close() {
        threads.delete(thread)
        thread.close()
      },
    }
  }

  function read(raw: unknown): HandleStep<Awaited<ReturnType<typeof open>>> {
    const request = parseGroupChatRequest(raw)
    switch (request.op) {
      case 'open': {
        const { scope, language } = request
        return { session: scope.session, open: () => open(scope, language) }
      }
      case 'open-mentions':
        return {
          handle: request.handle,
          run: async ({ leases }) => ({ ok: true, value: leases.open() }),
        }
      case 'close-mentions':
        return {
          handle: request.handle,
          async run({ leases }) {
            leases.end(request.lease)
            return DONE
          },
        }
      case 'candidates': {
        const { handle, lease, input } = request
        return {
          handle,
          run: ({ leases }) => answered(leases.during(lease, (names) => names.search(input))),
        }
      }
      case 'from-author': {
        const { handle, lease, input } = request
        return {
          handle,
          // The sender goes in as a function, so the key is looked up only when fromAuthor calls
          // it, while the lease is in use.
          run: ({ leases, resolveSender }) =>
            answered(
              leases.during(lease, (names) =>
                names.fromAuthor(() => resolveSender(input.senderKey)),
              ),
            ),
        }
      }
      default:
        return readThreadRequest(request)
    }
  }

  // Asks the open threads of this conversation and session in the order in which they were opened,
  // and gives the first answer that isn't empty. A thread that knows nothing is passed over, and
  // undefined means that none knew.
  function findInThreads(
    { session, conversationId }: ChatScope,
    find: (thread: GroupThread) => string | undefined,
  ): string | undefined {
    owner.assertSession(session)
    for (const thread of threads) {
      const { scope } = thread
      const isMeant = scope.conversationId === conversationId
      const found = isMeant && sameSession(scope.session, session) && find(thread)
      if (found) return found
    }
    return undefined
  }

  return {
    ...createHandleServer({
      owner,
      read,
      isPublic: isOwnCode,
      otherCode: 'ERR_MESSAGES_COMMAND',
    }),

    /** For whoever is asked about the author of a message: "self", or their key in a privacy group. */
    resolveSender: (scope: ChatScope, senderKey: string) =>
      findInThreads(scope, ({ resolveSender }) => resolveSender(senderKey)),
    /** For whoever is asked about the message itself: its own id. */
    resolveMessage: (scope: ChatScope, messageId: string) =>
      findInThreads(scope, ({ resolveMessage }) => resolveMessage(messageId)),
  }
}

type MediaScope = Extract<GroupMediaRequest, { op: 'open' }>['input']
type MediaCommand = Extract<GroupMediaRequest, { op: 'execute' }>['input']['command']

function readMediaRequest(raw: unknown): FormRequest<MediaScope, MediaCommand, GroupMediaFlow> {
  const request = parseGroupMediaRequest(raw)
  // Only a retry needs translating into a call on the flow; the other requests already have the
  // shape that the form server takes.
  if (request.op !== 'retryThumbnail') return request
  const { handle, key } = request
  return { op: 'run', handle, run: (flow) => flow.retryThumbnail(key) }
}

/** What was shared in the groups that the window has open. */
export const createGroupMediaServer = (owner: Owner, chats: GroupChatServer, files: ChatFiles) =>
  createFormServer({
    owner,
    parse: readMediaRequest,
    fallbackCode: 'ERR_GROUP_MEDIA_LOAD',
    open({ session, threadHandle, conversationId }, { emit }) {
      const thread = chats.flowOf(threadHandle, session)
      // The handle alone is not enough: the thread behind it must also belong to the conversation
      // that the request names.
      if (thread.scope.conversationId === conversationId) return thread.openMedia(files, emit)
      throw new DesktopSessionError('ERR_STALE_SESSION')
    },
  })
