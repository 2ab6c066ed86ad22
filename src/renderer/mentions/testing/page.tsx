// A chat in whose composer members can be named, with a made-up group behind it.
import type { MentionCandidate } from '../../../bridge/groups/index.ts'
import { WORKSPACE } from '../../start/features.ts'
import { createStore } from '../../state/index.ts'
import { mountWorkspace } from '../../testing/mount-workspace.tsx'
import type { CreateWorkspacePart } from '../../workspace/index.ts'
import { type ComposerMentionInput, ComposerMentions, type MentionSearchView } from '../index.ts'

/**
 * A position in this list is what `group.insert` takes: 0 is the entry for all, 3 is Lucy.
 */
const MEMBERS: readonly MentionCandidate[] = [
  { kind: 'all', key: 'all' },
  ...['李雷', '韩梅梅', 'Lucy', 'Lily', '@jim', 'Uncle Wang', 'Kate'].map((name) => ({
    kind: 'member' as const,
    key: `key of ${name}`,
    name,
    avatarUrl: '',
  })),
]

declare global {
  /** For whoever drives the page. */
  var group: ReturnType<typeof createStandIn>
}

/**
 * The composer and whoever drives the page write to one store, so a failure or an insertion set
 * from outside shows up in the same view that the typing changes.
 */
function createStandIn() {
  const view = createStore<MentionSearchView>({})
  const nameOf = (member: MentionCandidate) => (member.kind === 'member' ? member.name : '所有人')
  let ids = 0
  const search: ComposerMentionInput = {
    view,
    onQueryChange(query) {
      // The match looks at case and at any part of a name: "L" finds Lucy and Lily, "l" finds Lily
      // and Uncle Wang. An empty query finds everybody, while undefined takes the candidates away.
      const value = MEMBERS.filter((member) => nameOf(member).includes(query ?? ''))
      view.update({ candidates: query === undefined ? undefined : { status: 'ready', value } })
    },
    onRetry: () => view.update({ candidates: { status: 'ready', value: MEMBERS } }),
    onReachEnd() {},
  }
  return {
    search,
    fail: () =>
      view.update({ candidates: { status: 'failed', error: { code: 'ERR_GROUP_ROSTER' } } }),
    // The id grows with each call, so naming the same member twice makes two distinct requests.
    insert: (index: number) =>
      view.update({ insertRequest: { id: ++ids, candidate: MEMBERS[index] } }),
  }
}

// Must be set before the workspace is mounted, because the part below reads `group.search` while
// it renders.
globalThis.group = createStandIn()

const mentionsPart: CreateWorkspacePart = () => ({
  chat: () => ({
    mentionInput: ({ chat, children }) => (
      <ComposerMentions chat={chat} search={group.search} locale="zh-Hans">
        {children}
      </ComposerMentions>
    ),
  }),
})

mountWorkspace({ ...WORKSPACE, parts: [...WORKSPACE.parts, mentionsPart] })
