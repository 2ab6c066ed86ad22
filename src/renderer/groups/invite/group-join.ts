import {
  GROUP_JOIN_MESSAGE_MAX_LENGTH,
  type GroupJoinCommand,
  type GroupJoinScope,
  type GroupJoinState,
  type GroupManagementClient,
} from '../../../bridge/groups/index.ts'
import type { ErrorCode } from '../../../bridge/index.ts'
import { createToasts } from '../../product-ui/index.ts'
import { isSessionOver, openFlow } from '../../state/index.ts'
import type { GroupJoinText } from './group-join-text.ts'

interface GroupJoinOptions extends GroupJoinScope {
  open: GroupManagementClient['join']
  labels: Pick<GroupJoinText, 'failed'>
  onClose: () => void
  /** The account is in the group, whose conversation this is. */
  onJoined: (conversationId: string) => void
  onError: (code: ErrorCode) => void
}

export type GroupJoin = ReturnType<typeof createGroupJoin>

/** What the dialog knows and does that an invitation opens. */
export function createGroupJoin(options: GroupJoinOptions) {
  const { open, session, source, labels, onClose, onJoined, onError } = options
  const toasts = createToasts()

  function receive(state: GroupJoinState, before?: GroupJoinState): void {
    if (state.phase === 'open-conversation') {
      flow.close()
      onClose()
      onJoined(state.conversationId)
    } else if (state.phase === 'failed' && state.preview && before?.phase !== 'failed') {
      toasts.show(labels.failed)
    }
  }

  const flow = openFlow({
    open: () => open({ session, source }),
    session,
    receive,
    refused: onError,
    ended(code) {
      if (code && !isSessionOver(code)) onError(code)
      onClose()
    },
  })
  const send = (command: GroupJoinCommand) => void flow.send(command)

  return {
    view: flow.view,
    toasts,

    /** An input method may spell out more than fits, until the user has settled on it. */
    write(message: string): void {
      if (message.length <= GROUP_JOIN_MESSAGE_MAX_LENGTH) send({ action: 'set-message', message })
    },
    retry: () => send({ action: 'retry' }),

    /** Joins, or asks the owner for it. After a failure it does that again. */
    submit(): void {
      const state = flow.view.get().data
      if (state?.phase === 'failed') send({ action: 'retry' })
      if (state?.phase !== 'preview') return
      send({ action: state.preview.mode === 'apply' ? 'apply' : 'join' })
    },

    close: flow.close,
  }
}
