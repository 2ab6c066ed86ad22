/*
 * Drives the confirmation for leaving or dissolving a group. The first snapshot decides how it
 * begins: an idle exit is requested, one under way is taken up where it stands. After that, a new
 * status in a snapshot moves the view, and `pending` blocks further commands until an answer frees
 * it. It ends through `onExited` after a confirmed exit, and otherwise through `onCancel`.
 */
import type { GroupExit as ExitState, GroupMembersCommand } from '../../../bridge/groups/index.ts'
import type { ErrorCode } from '../../../bridge/index.ts'
import { createStore, openFlow } from '../../state/index.ts'
import { type MembersPorts, membersFlow } from './members-ports.ts'

export interface GroupExitPorts extends MembersPorts {
  /** Members leave, the owner dissolves the group. */
  readonly kind: ExitState['kind']
  onCancel(): void
  onExited(): void
}

interface GroupExitView {
  /** Missing until there is something to confirm. */
  readonly status?: ExitState['status']
  /** An answer is awaited, so that nothing can be pressed. */
  readonly pending: boolean
  readonly failed: boolean
}

export type GroupExit = ReturnType<typeof createGroupExit>

/** Leads out of a group, once the user has confirmed it. */
export function createGroupExit(ports: GroupExitPorts) {
  const { kind, onCancel, onExited, onError } = ports
  const view = createStore<GroupExitView>({ pending: false, failed: false })
  let hasBegun = false
  let isConfirmed = false

  function reject(code: ErrorCode): void {
    console.warn('[desktop-group-exit] command_failed', { code })
    view.update({ pending: false, failed: true })
  }

  // Says whether the snapshot is to be shown at once. An exit that is done before this has begun
  // only cancels; one that is running counts as confirmed, so that its end is reported as an exit.
  function begin(status: ExitState['status']): boolean {
    hasBegun = true
    if (status === 'idle') send('request-exit')
    if (status === 'done') onCancel()
    isConfirmed = status === 'running'
    return status !== 'idle' && status !== 'done'
  }

  const flow = openFlow({
    ...membersFlow(ports),
    receive({ exit, role }, before) {
      // Only an owner dissolves and only others leave, so a change of role cancels this.
      if (exit.kind !== kind || (role === 'owner') !== (kind === 'dissolve')) return onCancel()
      if (!hasBegun && !begin(exit.status)) return
      // Snapshots also come for other changes, and must not report the same failure twice.
      if (exit.status === before?.exit.status && view.get().status) return
      view.update({ status: exit.status })
      if (exit.status === 'failed') reject(exit.error.code)
      // Once the user has confirmed, this status no longer frees the button, or it could be
      // pressed twice.
      if (exit.status === 'confirming' && !isConfirmed) view.update({ pending: false })
      if (exit.status === 'done' && isConfirmed) onExited()
    },
    refused(code, { action }) {
      reject(code)
      // Without an accepted request there is nothing to confirm, so this ends. A refused
      // confirmation or cancel can be tried again.
      if (action !== 'request-exit') return
      onError(code)
      onCancel()
    },
    ended(code) {
      if (code) onError(code)
      onCancel()
    },
  })

  function send(
    action: Extract<GroupMembersCommand['action'], 'request-exit' | 'confirm-exit' | 'cancel-exit'>,
  ): void {
    if (view.get().pending) return
    view.update({ pending: true, failed: false })
    if (action === 'confirm-exit') isConfirmed = true
    // What becomes of the others is in the states that follow.
    void flow.send({ action }).then((receipt) => {
      if (receipt && action === 'cancel-exit') onCancel()
    })
  }

  return {
    view,
    confirm: () => send('confirm-exit'),
    cancel: () => send('cancel-exit'),
    close: flow.close,
  }
}
