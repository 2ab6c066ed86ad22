import type { ForwardTarget, ForwardView, ThreadHandle } from '../../bridge/chat/index.ts'
import type { CardShareView, ErrorCode, LoadState } from '../../bridge/index.ts'
import { createStore } from '../state/index.ts'

/** Of messages or of a card, which has no ids. */
export type ForwardState = Exclude<ForwardView | CardShareView, { status: 'closed' }>

/** Whatever knows where something can go to. */
export type TargetSource = Pick<ThreadHandle<unknown, unknown>, 'targets'>

const SOURCES = ['recent', 'contacts'] as const

export interface TargetSection {
  readonly source: (typeof SOURCES)[number]
  readonly targets: readonly ForwardTarget[]
}

interface SearchView {
  readonly query: string
  readonly results: LoadState<readonly TargetSection[]>
  /** Everybody who was ever found, by id. Nothing can be sent to those who have left the list. */
  readonly known: ReadonlyMap<string, ForwardTarget>
  /** In the order in which they were chosen. */
  readonly chosen: readonly string[]
}

/** Looks for the chats and contacts to which something can be forwarded. */
export function createForwardSearch({ targets }: TargetSource) {
  const view = createStore<SearchView>({
    query: '',
    results: { status: 'loading' },
    known: new Map(),
    chosen: [],
  })
  let generation = 0
  let isLoading = false
  let isOutdated = false

  /** All pages of a source, or why there are none. */
  async function readAll(
    source: TargetSection['source'],
    isCurrent: () => boolean,
  ): Promise<TargetSection | ErrorCode> {
    const { query } = view.get()
    const found: ForwardTarget[] = []
    let cursor: string | null = null
    do {
      const page: Awaited<ReturnType<typeof targets>> = await targets({ source, query, cursor })
      if (!page.ok) return page.error.code
      found.push(...page.value.items)
      cursor = page.value.nextCursor
    } while (cursor !== null && isCurrent())
    return { source, targets: found }
  }

  function show(answers: readonly (TargetSection | ErrorCode)[]): void {
    const code = answers.find((answer) => typeof answer === 'string')
    if (code) {
      view.update({ results: { status: 'failed', error: { code } } })
      return
    }
    const sections = answers.filter((answer) => typeof answer !== 'string')
    const before = view.get()
    const known = new Map(before.known)
    if (before.query.trim() === '') {
      for (const [id, target] of known) known.set(id, { ...target, selectable: false })
    }
    // What is true of a chat holds over what the contacts say.
    for (const { targets } of sections.toReversed()) {
      for (const target of targets) {
        known.set(target.id, target)
        if (target.formerId) known.set(target.formerId, target)
      }
    }
    // Somebody who has written meanwhile is listed under another id.
    const chosen = before.chosen.map((id) => known.get(id)?.id ?? id)
    view.update({ results: { status: 'ready', value: sections }, known, chosen })
  }

  async function load(): Promise<void> {
    const current = ++generation
    const isCurrent = () => current === generation
    isLoading = true
    do {
      isOutdated = false
      const answers = await Promise.all(SOURCES.map((source) => readAll(source, isCurrent)))
      if (!isCurrent()) return
      show(answers)
    } while (isOutdated)
    isLoading = false
  }

  return {
    view,

    /**
     * Something may have changed. A load that is under way ends first: in a busy account none would
     * end otherwise.
     */
    refresh(): void {
      if (isLoading) isOutdated = true
      else void load()
    },

    search(query: string): void {
      if (query === view.get().query) return
      view.update({ query, results: { status: 'loading' } })
      void load()
    },

    toggle(id: string): void {
      const { chosen } = view.get()
      const others = chosen.filter((other) => other !== id)
      view.update({ chosen: others.length < chosen.length ? others : [...chosen, id] })
    },

    close(): void {
      generation++
    },
  }
}
