/*
 * Keeps the requests to join a group, and decides on them one by one or all together. A press is
 * first noted in `submitted` or `batch`, then published, then sent; the snapshots that follow, or
 * a refusal, take the note away again. The view joins these notes with the operations that are
 * pending in the snapshot, so a row locks at the press, before any snapshot knows of it. When the
 * flow ends, the notes are dropped and the view goes back to its start.
 */
import type {
  GroupMembersCommand,
  GroupMembersSnapshot,
  JoinRequestRow,
} from '../../../bridge/groups/index.ts'
import type { ErrorCode, LoadState } from '../../../bridge/index.ts'
import { createToasts } from '../../product-ui/index.ts'
import { createStore, latest, openFlow } from '../../state/index.ts'
import { type MembersPorts, membersFlow } from './members-ports.ts'

type Decision = 'approve' | 'reject'
type Batch = 'approve-all' | 'reject-all'

export interface JoinRequestsView {
  readonly isOpen: boolean
  readonly requests: LoadState<readonly JoinRequestRow[]>
  /** The ids of those about whom a decision is under way. */
  readonly pending: ReadonlySet<string>
  /** All of them are decided on. */
  readonly isBatchPending: boolean
}

interface JoinRequestsPorts extends MembersPorts {
  /** What the user hears when nobody more fits into the group. */
  readonly fullText: string
}

/**
 * Has no `isOpen`, so that it can reset the requests without touching the dialog.
 */
const NOTHING: Omit<JoinRequestsView, 'isOpen'> = {
  requests: { status: 'loading' },
  pending: new Set(),
  isBatchPending: false,
}

export type JoinRequests = ReturnType<typeof createJoinRequests>

/** How many the dialog would show. Nothing while nobody can tell. */
export const requestCount = ({ requests }: JoinRequestsView): number | undefined =>
  latest(requests)?.length

/**
 * Those who want to join a group that its owner has open. They are followed while their dialog is
 * closed too, because their number is shown elsewhere.
 */
export function createJoinRequests(ports: JoinRequestsPorts) {
  const { fullText, onError } = ports
  const view = createStore<JoinRequestsView>({ isOpen: false, ...NOTHING })
  const toasts = createToasts()
  /** What was pressed here and is not in a state yet, by the row's id. */
  const submitted = new Map<string, Decision>()
  // Just a batch that was pressed here; one running otherwise shows in the snapshot's own `batch`.
  let batch: Batch | undefined

  /** Only that the group is full needs words. Otherwise it can simply be tried again. */
  function fail(code: ErrorCode, isApproving: boolean): void {
    console.warn('[desktop-join-requests] approval_failed', { code })
    if (isApproving && code === 'ERR_GROUP_FULL' && view.get().isOpen) toasts.show(fullText)
  }

  function settleRows(data: GroupMembersSnapshot, before?: GroupMembersSnapshot): void {
    const { requests, requestOperations } = data
    for (const [id, decision] of submitted) {
      const operation = requestOperations[id]
      // Only a list that is ready proves that a row has gone.
      const isGone = requests?.status === 'ready' && !requests.value.some((row) => row.id === id)
      // A failure from an earlier try can still be in the snapshot when the same row is pressed
      // again. Only the change to `failed` counts: after failed, pending, failed, the second
      // failure is reported, and not the first one again.
      const wasFailed = before?.requestOperations[id]?.status === 'failed'
      const hasFailed = operation?.status === 'failed' && !wasFailed
      if (isGone || hasFailed) submitted.delete(id)
      if (hasFailed && !isGone) fail(operation.error.code, decision === 'approve')
    }
  }

  function settleBatch({ batch: now }: GroupMembersSnapshot, before?: GroupMembersSnapshot): void {
    // As with the rows, a batch that had finished before isn't taken for the end of the new one.
    if (!batch || now.status !== 'finished' || before?.batch.status === 'finished') return
    const codes = now.failed.map(({ error }) => error.code)
    // Of several failures the full group wins, as the only one with words: `ERR_BUSY` and
    // `ERR_GROUP_FULL` give the latter.
    const code = codes.find((each) => each === 'ERR_GROUP_FULL') ?? codes[0]
    if (code) fail(code, batch === 'approve-all')
    batch = undefined
  }

  function publish(data: GroupMembersSnapshot | undefined = flow.view.get().data): void {
    if (!data?.requests) return
    const { requests, requestOperations } = data
    const operations = Object.entries(requestOperations)
    // With `a` pressed here and `b` pending in the snapshot, both are locked.
    const running = operations.flatMap(([id, { status }]) => (status === 'pending' ? [id] : []))
    view.update({
      requests,
      pending: new Set([...submitted.keys(), ...running]),
      isBatchPending: batch !== undefined || data.batch.status === 'running',
    })
  }

  const flow = openFlow({
    ...membersFlow(ports, 'requests'),
    receive(data, before) {
      if (data.kind !== 'group' || data.role !== 'owner' || !data.requests) return flow.end()
      // Settled before publishing, or the view would still lock rows whose outcome is in this very
      // snapshot.
      settleRows(data, before)
      settleBatch(data, before)
      publish(data)
    },
    refused(code, command) {
      // A refused refresh says nothing about the decisions, so their notes stay.
      if (command.action === 'refresh') {
        console.warn('[desktop-join-requests] refresh_failed', { code })
        return
      }
      if ('requestId' in command) submitted.delete(command.requestId)
      else batch = undefined
      fail(code, command.action.startsWith('approve'))
      publish()
    },
    ended(code) {
      // Read before `close()` sets it to false, because an error reaches the user only if the
      // dialog was open.
      const { isOpen } = view.get()
      submitted.clear()
      batch = undefined
      close()
      view.update(NOTHING)
      if (isOpen && code) onError(code)
      else console.warn('[desktop-join-requests] subscription_failed', { code })
    },
  })

  const refresh = () => void flow.send({ action: 'refresh' })

  /** Drops what was pressed in vain. */
  function decide(command: Extract<GroupMembersCommand, { action: Decision | Batch }>): void {
    const { requests, pending, isBatchPending } = view.get()
    if (requests.status !== 'ready' || isBatchPending) return
    if ('requestId' in command) {
      const { requestId, action } = command
      if (pending.has(requestId) || !requests.value.some(({ id }) => id === requestId)) return
      // Noted before anything is sent, so that a second press finds the row pending.
      submitted.set(requestId, action)
    } else {
      if (pending.size > 0 || requests.value.length === 0) return
      batch = command.action
    }
    publish()
    void flow.send(command)
  }

  // Hides the dialog and leaves the flow running, unlike the returned `close`, which is the flow's
  // own.
  function close(): void {
    toasts.clear()
    view.update({ isOpen: false })
  }

  return {
    view,
    toasts,
    refresh,
    decide: (id: string, action: Decision) => decide({ action, requestId: id }),
    decideAll: (action: Batch) => decide({ action }),

    openDialog(): void {
      // A flow that has ended is opened again. Otherwise only a ready list is refreshed; while it
      // loads or after it failed, nothing is sent.
      if (!flow.isOpen()) void flow.reopen()
      else if (view.get().requests.status === 'ready') refresh()
      view.update({ isOpen: true })
    },
    closeDialog: close,
    close: flow.close,
  }
}
