import type {
  GroupEntry,
  GroupInfoCommand,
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
}

/** Whatever is typed or chosen goes out at once; of the others, one at a time. */
const DRAFTING: readonly GroupInfoCommand['action'][] = [
  'set-name',
  'set-confirm-join',
  'set-avatar',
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
export function createGroupInfo({ open, scope, labels, onClose, onError }: GroupInfoOptions) {
  const toasts = createToasts()

  function fail(code: ErrorCode): void {
    console.warn('[workspace-group-editor] operation_failed', { code })
    toasts.show(labels.operationFailed)
  }

  /** Later states repeat the failure, under the same id. */
  function tellFailure({ editor }: GroupInfoSnapshot, before?: GroupInfoSnapshot): void {
    if (editor.status !== 'failed' || editor.failures.length === 0) return
    const { requestId, failures } = editor
    const known = before?.editor
    if (known?.status === 'failed' && known.requestId === requestId) return
    const isUpload = failures.some(({ error }) => error.code === 'ERR_GROUP_AVATAR_UPLOAD')
    const fields = failures.map(({ field }) => field)
    toasts.show(isUpload ? labels.uploadFailed : labels.saveFailed(fields), requestId)
  }

  const flow = openFlow({
    open: () => open(scope),
    session: scope.session,
    flight: ({ action }: GroupInfoCommand) => (DRAFTING.includes(action) ? undefined : action),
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
    toasts.clear()
    return (await flow.send(command)) !== undefined
  }

  const avatars = createAvatarChooser({
    ask: flow.ask,
    select: (avatar) => send({ action: 'set-avatar', avatar }),
    failed: fail,
  })

  return { view: flow.view, toasts, avatars, send, close: flow.close }
}
