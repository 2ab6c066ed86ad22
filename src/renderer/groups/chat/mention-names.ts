import type { ChatScope } from '../../../bridge/chat/index.ts'
import type {
  GroupManagementClient,
  MentionCandidate,
  MentionLease,
} from '../../../bridge/groups/index.ts'
import type { BridgeResult, ErrorCode } from '../../../bridge/index.ts'
import type { OpenChat } from '../../chat/index.ts'
import type { ComposerMentionInput, MentionSearchView } from '../../mentions/index.ts'
import { createPagedSearch, createStore } from '../../state/index.ts'

interface MentionNamesPorts {
  readonly api: Pick<GroupManagementClient, 'mentions'>
  readonly scope: ChatScope
  readonly thread: Pick<OpenChat['thread'], 'view'>
  onError(code: ErrorCode): void
}

export type MentionNames = ReturnType<typeof createMentionNames>

/** Looks for the members whom a draft can name, in the group whose chat is open. */
export function createMentionNames({ api, scope, thread, onError }: MentionNamesPorts) {
  const view = createStore<MentionSearchView>({})
  let lease: Promise<BridgeResult<MentionLease>> | undefined
  let isClosed = false
  let authors = 0
  let inserts = 0

  /** Opened for whoever asks first, and again after that has failed. */
  async function ask<T>(
    event: string,
    question: (lease: MentionLease) => Promise<BridgeResult<T>>,
  ): Promise<BridgeResult<T>> {
    lease ??= api.mentions(scope)
    const opened = await lease
    if (!opened.ok) lease = undefined
    const answer = opened.ok ? await question(opened.value) : opened
    if (!answer.ok) console.warn(`[group-mentions] ${event}`, { code: answer.error.code })
    return answer
  }

  const names = createPagedSearch<MentionCandidate>((input) =>
    ask('candidates_failed', ({ candidates }) => candidates(input)),
  )
  // A name that comes in, or is changed, while the list is open brings a new state of the chat. So
  // does each key, for which the names have just been asked.
  let { page } = thread.view.get()
  const leave = thread.view.subscribe(() => {
    const before = page
    page = thread.view.get().page
    const isTyped = page?.composer.text !== before?.composer.text
    if (page && page !== before && !isTyped) void names.refresh()
  })
  names.view.subscribe(() => view.update({ candidates: names.view.get().rows }))

  return {
    view,

    onQueryChange(query) {
      if (query === undefined) names.clear()
      else void names.search(query)
    },
    onRetry: () => void names.search(names.view.get().query),
    onReachEnd: () => void names.more(),

    /** Names the author of a message in a privacy group, whom nobody can look for by a face. */
    async fromAuthor(senderKey: string): Promise<void> {
      const current = ++authors
      const answer = await ask('author_failed', (open) => open.fromAuthor({ senderKey }))
      if (isClosed || current !== authors) return
      if (answer.ok) {
        view.update({ insertRequest: { id: ++inserts, candidate: answer.value } })
      } else onError(answer.error.code)
    },

    close(): void {
      isClosed = true
      leave()
      names.clear()
      void lease?.then((opened) => opened.ok && opened.value.close())
    },
  } satisfies ComposerMentionInput & Record<string, unknown>
}
