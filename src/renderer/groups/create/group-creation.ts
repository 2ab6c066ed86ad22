import {
  GROUP_NAME_MAX_LENGTH,
  type GroupCreateCommand,
  type GroupCreateScope,
  type GroupsClient,
} from '../../../bridge/groups/index.ts'
import type { ErrorCode } from '../../../bridge/index.ts'
import { createAvatarChooser, createToasts } from '../../product-ui/index.ts'
import { isSessionOver, openFlow } from '../../state/index.ts'
import type { GroupCreateText } from '../group-create-text.ts'

interface GroupCreationOptions extends GroupCreateScope {
  open: GroupsClient['create']
  labels: Pick<GroupCreateText, 'operationFailed' | 'uploadFailed'>
  /** It ended without a group. */
  onClose: () => void
  onCreated: (conversationId: string) => void
  onError: (code: ErrorCode) => void
}

export type GroupCreation = ReturnType<typeof createGroupCreation>

/** What the dialogs know and do in which a group is made. The draft is the main process's. */
export function createGroupCreation(options: GroupCreationOptions) {
  const { open, session, kind, labels, onClose, onCreated, onError } = options
  const toasts = createToasts()
  /** From its press until a failure is seen: the answer may come before that, or after it. */
  let isSubmitting = false
  /** Later states repeat a failure that was told. */
  let toldFailure: string | undefined

  function fail(code: ErrorCode): void {
    console.warn('[workspace-group-create] operation_failed', { code })
    toasts.show(labels.operationFailed)
  }

  const flow = openFlow({
    open: () => open({ session, kind }),
    session,
    flight: (command: GroupCreateCommand) =>
      command.action === 'load-more-contacts' ? command.cursor : undefined,
    receive({ progress }) {
      if (progress.status === 'created') {
        flow.close()
        onCreated(progress.conversationId)
      }
      if (progress.status !== 'avatar-failed' && progress.status !== 'create-failed') return
      isSubmitting = false
      if (progress.status === 'create-failed' || progress.requestId === toldFailure) return
      toldFailure = progress.requestId
      toasts.show(labels.uploadFailed, progress.requestId)
    },
    refused(code, { action }) {
      if (action === 'submit') isSubmitting = false
      // The list was read anew meanwhile: its end is asked for again.
      if (code !== 'ERR_CURSOR_INVALID') fail(code)
    },
    ended(code) {
      if (code && !isSessionOver(code)) onError(code)
      onClose()
    },
  })

  const avatars = createAvatarChooser({
    ask: flow.ask,
    select: async (avatar) => (await flow.send({ action: 'set-avatar', avatar })) !== undefined,
    failed: fail,
  })

  /** What was said about the last step is old then. */
  function step(command: GroupCreateCommand): void {
    toasts.clear()
    void flow.send(command)
  }

  return {
    view: flow.view,
    toasts,
    avatars,

    search: (query: string) => step({ action: 'search-contacts', query }),
    more(): void {
      const { data } = flow.view.get()
      if (data?.contactsCursor) step({ action: 'load-more-contacts', cursor: data.contactsCursor })
    },
    select: (contactId: string, selected: boolean) =>
      step({ action: 'select-contact', contactId, selected }),
    next: () => step({ action: 'next' }),
    back: () => step({ action: 'back' }),

    /** An input method may spell out more than a name can have, until the user has settled on it. */
    rename(name: string): void {
      if (name.length <= GROUP_NAME_MAX_LENGTH) void flow.send({ action: 'set-name', name })
    },
    submit(): void {
      if (isSubmitting || !flow.isOpen()) return
      isSubmitting = true
      step({ action: 'submit' })
    },

    cancel(): void {
      flow.close()
      onClose()
    },
    close: flow.close,
  }
}
