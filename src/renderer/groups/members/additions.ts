/*
 * Holds the state behind adding contacts to a group, and sends the command for it. A snapshot from
 * the flow sets how many members there are, and the first one starts the search. `add` then sends
 * the chosen ids under a fresh request id, and a later snapshot tells under that id how it went.
 * Success closes the screen, while failure frees it for another try with those who are left.
 */
import {
  type ContactCandidate,
  GROUP_MEMBER_CAP,
  type GroupMembersSnapshot,
} from '../../../bridge/groups/index.ts'
import type { ErrorCode } from '../../../bridge/index.ts'
import { createPagedSearch, createStore, openFlow } from '../../state/index.ts'
import { type MembersPorts, membersFlow } from './members-ports.ts'

interface AdditionsView {
  /** In the order in which they were chosen. */
  readonly selectedIds: readonly string[]
  /** Those who came in although the others did not. */
  readonly addedIds: ReadonlySet<string>
  /** Missing until the members are known. */
  readonly total?: number
  readonly busy: boolean
  readonly error?: ErrorCode
}

export type Additions = ReturnType<typeof createAdditions>

/** So many more fit into the group. */
export const placesIn = ({ total }: AdditionsView): number =>
  total === undefined ? 0 : Math.max(0, GROUP_MEMBER_CAP - total)

/**
 * The error code counts too, even when the last known total leaves room.
 */
export const isGroupFull = (view: AdditionsView): boolean =>
  (view.total !== undefined && placesIn(view) === 0) ||
  view.error === 'ERR_GROUP_MEMBER_LIMIT' ||
  view.error === 'ERR_GROUP_FULL'

/** The owner of a normal group brings contacts into it. */
export function createAdditions(ports: MembersPorts & { onClose(): void }) {
  const { onClose, onError } = ports
  const view = createStore<AdditionsView>({ selectedIds: [], addedIds: new Set(), busy: false })
  /** Of the addition that is under way. */
  let request: string | undefined

  // With Tom and Jerry chosen and Tom added, Jerry stays chosen and Tom moves to `addedIds`.
  // Forgetting the request keeps later snapshots from reporting the same failure again.
  function fail(error: ErrorCode, added: readonly string[] = []): void {
    request = undefined
    const { selectedIds, addedIds } = view.get()
    view.update({
      busy: false,
      error,
      selectedIds: selectedIds.filter((id) => !added.includes(id)),
      addedIds: new Set([...addedIds, ...added]),
    })
  }

  function settle({ operations }: GroupMembersSnapshot): void {
    const operation = request === undefined ? undefined : operations[request]
    if (operation?.status === 'succeeded') onClose()
    if (operation?.status === 'failed') fail(operation.error.code, operation.addedContactIds)
  }

  const flow = openFlow({
    ...membersFlow(ports),
    receive(data, before) {
      const { kind, role, roster } = data
      if (kind !== 'group' || role !== 'owner') return onClose()
      view.update({ total: roster?.status === 'ready' ? roster.value.total : undefined })
      // The first snapshot has none before it. Later ones must not reset what the user has
      // searched for.
      if (!before) void search.search('')
      settle(data)
    },
    refused: (code) => fail(code),
    ended(code) {
      if (code) onError(code)
      onClose()
    },
  })
  const search = createPagedSearch<ContactCandidate>((input) =>
    flow.ask((handle) => handle.addCandidates(input)),
  )

  return {
    view,
    members: flow.view,
    search,

    select(id: string, isSelected: boolean): void {
      // Taken out first, so that no id is in there twice; choosing it again puts it last.
      const others = view.get().selectedIds.filter((each) => each !== id)
      view.update({ selectedIds: isSelected ? [...others, id] : others })
    },

    add(): void {
      const { selectedIds, busy } = view.get()
      // An unknown total leaves no places, so nothing is sent before it is known. With two places
      // left, a choice of two is sent and a choice of three is not.
      if (busy || selectedIds.length === 0 || selectedIds.length > placesIn(view.get())) return
      // Kept before the command goes out, so that `settle` can match even an early answer.
      request = crypto.randomUUID()
      view.update({ busy: true, error: undefined })
      void flow.send({ action: 'add-members', contactIds: selectedIds }, request)
    },

    close: flow.close,
  }
}
