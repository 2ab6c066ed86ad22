import type {
  GroupEntry,
  GroupInfoCommand,
  GroupInfoFailures,
  GroupInfoProfile,
  GroupInfoScope,
  GroupInfoSnapshot,
  GroupsClient,
} from '../../../bridge/groups/index.ts'
import type { ErrorCode } from '../../../bridge/index.ts'
import { createAvatarChooser, createToasts } from '../../product-ui/index.ts'
import { isSessionOver, openFlow } from '../../state/index.ts'
import type { GroupInfoLabels } from './group-info-text.ts'

interface GroupInfoOptions {
  open: GroupsClient['info']
  scope: GroupInfoScope
  labels: Pick<GroupInfoLabels, 'operationFailed' | 'saveFailed' | 'uploadFailed'>
  onClose: () => void
  onError: (code: ErrorCode) => void
  /** Of what was saved in an editor that is gone. */
  onNotice: (message: string) => void
}

/** Of each of these, one at a time. Whatever is typed or chosen goes out at once. */
const SINGLE: readonly GroupInfoCommand['action'][] = [
  'refresh',
  'set-muted',
  'begin-edit',
  'cancel-edit',
  'leave-edit',
  'save-edit',
]
/** What fails outside the editor is said beside it. */
const OUTSIDE: readonly GroupInfoCommand['action'][] = ['refresh', 'set-muted', 'begin-edit']

/** Whether the entry leads somewhere. */
export const groupEntryAvailable = (entry: GroupEntry): boolean =>
  entry.state === 'available' || (entry.state === 'deferred' && entry.batch === 'C-06')

/** Whether the owner decides who joins. */
export const hasJoinRequests = ({ role, settings, entries }: GroupInfoProfile): boolean =>
  role === 'owner' &&
  settings.kind === 'group' &&
  settings.confirmJoin === true &&
  entries.joinRequests.state !== 'hidden'

export const canOpenJoinRequests = (profile: GroupInfoProfile): boolean =>
  hasJoinRequests(profile) && groupEntryAvailable(profile.entries.joinRequests)

export type GroupInfo = ReturnType<typeof createGroupInfo>

/** What a group's panel and its editor know and do. The draft is the main process's. */
export function createGroupInfo(options: GroupInfoOptions) {
  const { open, scope, labels, onClose, onError, onNotice } = options
  const toasts = createToasts()
  /** The user has left the editor, which may not know it yet. */
  let isLeft = false

  function tell(message: string, editor = flow.view.get().data?.editor): void {
    if (isLeft || !editor || editor.status === 'closed') onNotice(message)
    else toasts.show(message)
  }

  function fail(code: ErrorCode): void {
    console.warn('[workspace-group-editor] operation_failed', { code })
    tell(labels.operationFailed)
  }

  /** Later states repeat a failure, under the same id. */
  function tellFailure({ editor, notice }: GroupInfoSnapshot, before?: GroupInfoSnapshot): void {
    const failed = editor.status === 'failed' ? editor : undefined
    const known = before?.editor.status === 'failed' ? before.editor : undefined
    if (failed && failed.requestId !== known?.requestId) tell(sentenceOf(failed.failures), editor)
    if (notice && notice.requestId !== before?.notice?.requestId) {
      tell(sentenceOf(notice.failures), editor)
    }
  }

  function sentenceOf(failures: GroupInfoFailures): string {
    const isUpload = failures.some(({ error }) => error.code === 'ERR_GROUP_AVATAR_UPLOAD')
    return isUpload ? labels.uploadFailed : labels.saveFailed(failures.map(({ field }) => field))
  }

  const flow = openFlow({
    open: () => open(scope),
    session: scope.session,
    flight: ({ action }: GroupInfoCommand) => (SINGLE.includes(action) ? action : undefined),
    receive(data, before) {
      const { profile } = data
      const isOther =
        profile.status === 'ready' && profile.value.conversationId !== scope.conversationId
      if (isOther) flow.end()
      else tellFailure(data, before)
    },
    refused(code, { action }) {
      if (OUTSIDE.includes(action)) onError(code)
      else fail(code)
    },
    ended(code) {
      if (code && !isSessionOver(code)) onError(code)
      onClose()
    },
  })

  /** What was said about the last step is old then. */
  async function send(command: GroupInfoCommand): Promise<boolean> {
    if (command.action === 'begin-edit') isLeft = false
    if (command.action === 'leave-edit') {
      isLeft = true
      const { request } = toasts.view.get()
      if (request) onNotice(request.message) // it may have come just as the user left
    }
    toasts.clear()
    return (await flow.send(command)) !== undefined
  }

  const avatars = createAvatarChooser({
    ask: flow.ask,
    select: (avatar) => send({ action: 'set-avatar', avatar }),
    failed: fail,
  })

  return {
    view: flow.view,
    toasts,
    avatars,
    send,

    /** What was saved goes on, and a notice tells if it fails. */
    close(): void {
      const { data } = flow.view.get()
      if (data && data.editor.status !== 'closed') void send({ action: 'leave-edit' })
      flow.closeWhen(({ isSaving }) => !isSaving)
    },
  }
}
