/*
 * Runs the form for one invitation as a small state machine. Starting it reads the card into a
 * preview or an end state, and commands then move it on through submitting to a conversation, a
 * sent application or a failure. State changes after the initial loading go through one publishing
 * step, which also starts a check for admission. That check acts only while an application may be
 * pending, so approval can open the chat without a command from the user.
 */
import { isInviteInvalidError } from '@quorl/app-core/domains/group/services'
import { hasCode } from '@quorl/app-core/lib'
import type {
  GroupJoinCommand,
  GroupJoinPreview,
  GroupJoinState,
} from '../../../../bridge/groups/index.ts'
import type { DesktopSession } from '../../../../bridge/index.ts'
import { createFlowState, type FormFlow, type FormHandle, failure } from '../../../ipc/index.ts'
import type { GroupJoinData } from './join-data.ts'

export interface GroupJoinFlowOptions {
  readonly session: DesktopSession
  readonly handle: FormHandle
  readonly data: GroupJoinData
}

/** What a failure of the reading, or of joining with that preview, comes to. */
function failed(error: unknown, preview?: GroupJoinPreview): GroupJoinState {
  if (isInviteInvalidError(error)) return { phase: 'invalid' }
  if (hasCode(error, 'ERR_MEMBER_CAP_EXCEEDED')) return { phase: 'full', preview }
  // Without a preview the reading itself failed; the missing preview later makes a retry read
  // again instead of submitting.
  const code = preview ? 'ERR_GROUP_JOIN_SUBMIT' : 'ERR_GROUP_JOIN_LOAD'
  return { phase: 'failed', error: { code }, preview }
}

/** From an invitation to the group's chat, with its owner's approval where that is needed. */
export function createGroupJoinFlow(options: GroupJoinFlowOptions): FormFlow<GroupJoinCommand> {
  const { session, handle, data } = options
  const flow = createFlowState<GroupJoinState>(session, { phase: 'loading' }, handle.emit)
  // Kept outside the published state because a failed state carries no message, yet a retry must
  // send the same text.
  let message = ''
  let isChecking = false
  let isOutdated = false

  /** An earlier application may still wait while the user writes another. */
  function isWaiting(): boolean {
    const state = flow.data
    if (flow.isClosed || state.phase === 'submitted') return !flow.isClosed
    return state.phase === 'preview' && state.preview.mode === 'apply'
  }

  /** Looks whether the owner has let the account in. */
  async function check(): Promise<void> {
    // Set before the early return, so a call during a running check makes the loop go round once
    // more instead of being lost.
    isOutdated = true
    if (isChecking) return
    isChecking = true
    while (isOutdated && isWaiting()) {
      isOutdated = false
      // The next change tries again.
      const conversationId = await data.admitted().catch(() => undefined)
      // The state may have moved on during the await, for instance to submitting, and the answer
      // is then dropped.
      if (conversationId && isWaiting()) {
        show({ phase: 'open-conversation', conversationId, reason: 'joined' })
      }
    }
    isChecking = false
  }

  function show(state: GroupJoinState): void {
    try {
      handle.assertForm()
    } catch {
      return // nobody looks any more
    }
    // A failed state can hold the key with an undefined preview, so the value is tested too.
    const preview = 'preview' in state && state.preview
    flow.publish(
      preview ? { ...state, preview: { ...preview, avatarUrl: data.avatarUrl() } } : state,
    )
    void check()
  }

  async function read(): Promise<void> {
    show({ phase: 'loading' })
    show(await data.read().catch((error) => failed(error)))
  }

  async function submit(preview: GroupJoinPreview, requestId: string): Promise<void> {
    // Commands are accepted only in preview or failed, so this state turns away a second
    // submission.
    show({ phase: 'submitting', preview, requestId })
    try {
      if (preview.mode === 'apply') {
        await data.apply(message.trim())
        show({ phase: 'submitted', preview })
      } else {
        const conversationId = await data.join()
        show({ phase: 'open-conversation', conversationId, reason: 'joined' })
      }
    } catch (error) {
      show(failed(error, preview))
    }
  }

  /** Gives nothing if the command does not fit what is shown. */
  function perform(requestId: string, command: GroupJoinCommand): Promise<void> | undefined {
    const state = flow.data
    const { action } = command
    if (state.phase !== 'preview' && state.phase !== 'failed') return
    const { phase, preview } = state
    if (!preview) return action === 'retry' ? read() : undefined
    if (action === 'set-message') {
      if (phase !== 'preview' || preview.mode !== 'apply') return
      message = command.message
      show({ phase, preview, message })
      return Promise.resolve()
    }
    // With mode apply, a preview expects apply, but after a failure only retry fits, and it
    // submits the application again.
    const expected = phase === 'failed' ? 'retry' : preview.mode === 'apply' ? 'apply' : 'join'
    return action === expected ? submit(preview, requestId) : undefined
  }

  return {
    snapshot: flow.snapshot,
    busy: () => flow.data.phase === 'submitting',

    start() {
      // Republishing the same state fetches the picture's address anew and triggers another
      // admission check.
      flow.onClose(data.watch(() => show(flow.data)))
      void read()
    },

    async execute(requestId, command) {
      handle.assertForm()
      const work = perform(requestId, command)
      if (!work) return failure('ERR_INVALID_STATE')
      // Failed reads and submissions become states, so the command still counts as accepted.
      await work
      return { ok: true, value: { outcome: 'accepted', requestId } }
    },

    close: flow.close,
  }
}
