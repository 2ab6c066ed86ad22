/*
 * Runs the page's commands on a group's announcement, its banner and the account's note, and
 * publishes the state after each step. Everything shown is put together in update() from
 * data.current(), the editor, the read flags and the proof, so a change to one of these is seen
 * only after update() or observe() has run. perform() brings the view up to date first and takes
 * no command while a refresh or a save is running. Marking as read takes two steps: a refresh
 * leaves a receipt, and mark-read has to name that refresh.
 */
import type { ErrorCode } from '@quorl/app-core/lib'
import type { ChatScope } from '../../../../bridge/chat/index.ts'
import {
  GROUP_ANNOUNCEMENT_MAX_LENGTH,
  GROUP_DESCRIPTION_MAX_LENGTH,
  type GroupAnnouncement,
  type GroupNotesCommand,
  type GroupNotesEditor,
  type GroupNotesState,
} from '../../../../bridge/groups/index.ts'
import type { LoadState } from '../../../../bridge/index.ts'
import { desktopErrorCode, desktopTrace } from '../../../desktop/log/index.ts'
import {
  createFlowState,
  createReceipts,
  type FormFlow,
  type FormHandle,
  failure,
} from '../../../ipc/index.ts'
import type { GroupNotesData } from './group-notes-data.ts'

type Announcement = LoadState<GroupAnnouncement | null>
type OpenEditor = Exclude<GroupNotesEditor, { status: 'closed' }>

/** The text that a refresh has brought while the banner told of it. */
interface ReadProof extends Pick<GroupAnnouncement, 'text' | 'publishedAt'> {
  readonly refreshRequestId: string
  readonly bannerId: string
}

const CLOSED: GroupNotesEditor = { status: 'closed' }
const LIMITS = {
  announcement: GROUP_ANNOUNCEMENT_MAX_LENGTH,
  description: GROUP_DESCRIPTION_MAX_LENGTH,
}
/** With these the page's handle is of no more use. */
const GONE: readonly ErrorCode[] = [
  'ERR_STALE_SESSION',
  'ERR_DESKTOP_STOPPED',
  'ERR_GROUP_NOT_FOUND',
  'ERR_UNAUTHENTICATED',
]
/**
 * These codes reach the page as they are; codeOf replaces others with the fallback of the step
 * that failed.
 */
const PUBLIC: readonly ErrorCode[] = [...GONE, 'ERR_NOT_MEMBER', 'ERR_FORBIDDEN']

/** A group's announcement with the banner that tells of it, the account's own note, and their editor. */
export function createGroupNotesFlow(
  { session, conversationId }: ChatScope,
  data: GroupNotesData,
  handle: FormHandle,
): FormFlow<GroupNotesCommand> {
  let editor = CLOSED
  /** What the editor began with. */
  let written = ''
  let isReading = false
  let readError: ErrorCode | undefined
  let proof: ReadProof | undefined
  const flow = createFlowState<GroupNotesState>(session, { ...data.current(), editor }, handle.emit)

  /** Invalidates the handle if there is nothing more to be had from it. */
  function codeOf(error: unknown, fallback: ErrorCode): ErrorCode {
    const code = desktopErrorCode(error, fallback) as ErrorCode
    const conversation = conversationId.slice(0, 8)
    desktopTrace('group.notes', { conversation, stage: fallback, code })
    // Tests the code itself and not the fallback, so a lost session ends the flow whichever step
    // ran into it.
    if (GONE.includes(code)) flow.invalidate()
    return PUBLIC.includes(code) ? code : fallback
  }

  function readState(known: Announcement): Announcement {
    // The last known value is passed along while loading or after a failure, so the page can go on
    // showing it.
    const previous = known.status === 'ready' ? known.value : known.previous
    if (isReading) return { status: 'loading', previous }
    return readError ? { status: 'failed', error: { code: readError }, previous } : known
  }

  // The proof holds only for the same banner with the same text and time. If a newer announcement
  // comes in, or the text is being read again, the receipt disappears.
  function isProven({ banner, announcement }: Pick<GroupNotesState, 'banner' | 'announcement'>) {
    const now = announcement.status === 'ready' ? announcement.value : undefined
    return (
      banner.visible &&
      banner.bannerId === proof?.bannerId &&
      now?.text === proof.text &&
      now.publishedAt === proof.publishedAt
    )
  }

  function update(): void {
    handle.assertForm()
    const view = data.current()
    const { role, banner } = view
    const isOwnersAlone = editor.status !== 'closed' && editor.target === 'announcement'
    // Losing ownership closes the editor of the announcement only; a note being written stays open
    // until the account has left the group.
    if (role === 'former-member' || (isOwnersAlone && role !== 'owner')) editor = CLOSED
    const announcement = readState(view.announcement)
    if (!isProven({ banner, announcement })) proof = undefined
    flow.publish({
      ...view,
      announcement,
      editor,
      ...(proof && {
        readReceipt: { refreshRequestId: proof.refreshRequestId, bannerId: proof.bannerId },
      }),
    })
  }

  // Called on changes from outside, where nobody waits for an answer. An error is therefore
  // traced, and ends the flow if its code is in GONE, but isn't thrown into the notifier.
  function observe(): void {
    if (flow.isClosed) return
    try {
      update()
    } catch (error) {
      codeOf(error, 'ERR_GROUP_NOTES_LOAD')
    }
  }

  async function refresh(requestId: string) {
    // Set before update(), so the page sees the loading state and loses the old receipt before the
    // request goes out.
    isReading = true
    proof = undefined
    readError = undefined
    try {
      update()
      const read = await data.refresh()
      handle.assertForm()
      // The banner is looked up after the text has come, so the receipt joins the text to the
      // banner that is visible now. Without a banner there is nothing to mark, and no receipt.
      const { banner } = data.current()
      if (read && banner.visible) {
        const { text, publishedAt } = read
        proof = { refreshRequestId: requestId, bannerId: banner.bannerId, text, publishedAt }
      }
      return undefined
    } catch (error) {
      readError = codeOf(error, 'ERR_GROUP_NOTES_REFRESH')
      return failure(readError)
    } finally {
      // Has to come before observe(), which would otherwise publish the loading state again.
      isReading = false
      observe()
    }
  }

  /** It goes on where the page doesn't wait for it any more. */
  async function save({ target, draft }: OpenEditor) {
    const saving: OpenEditor = { status: 'saving', target, draft }
    // This very object marks the save. If update() closes the editor meanwhile, because the role
    // changed, the comparisons below fail and the result doesn't open or change it again.
    editor = saving
    try {
      update()
      await data.save(target, draft.trim())
      // The announcement is now the one just written, so an earlier failure to read it no longer
      // matters.
      if (target === 'announcement') readError = undefined
      if (editor === saving) editor = CLOSED
      observe()
      return undefined
    } catch (error) {
      const code = codeOf(error, 'ERR_GROUP_NOTES_SAVE')
      if (editor === saving) editor = { status: 'failed', target, draft, error: { code } }
      observe()
      return failure(code)
    }
  }

  async function markSeen(bannerId: string) {
    const { banner } = flow.data
    // A banner that has been replaced since the page saw it must not be marked in place of the new
    // one.
    if (!banner.visible || banner.bannerId !== bannerId) return failure('ERR_INVALID_STATE')
    await data.markSeen(bannerId)
    update()
    return undefined
  }

  function beginEdit(target: OpenEditor['target']) {
    const { role, announcement, description } = flow.data
    if (editor.status !== 'closed') return failure('ERR_INVALID_STATE')
    if (target === 'announcement' && role !== 'owner') return failure('ERR_FORBIDDEN')
    const text = target === 'announcement' ? announcement : description
    // An announcement that failed to load can't be edited, or a save would overwrite a text that
    // the owner never saw.
    if (text.status !== 'ready') return failure('ERR_INVALID_STATE')
    written = typeof text.value === 'string' ? text.value : (text.value?.text ?? '')
    // Editing either text uses up the receipt, so mark-read needs a new refresh afterwards.
    proof = undefined
    editor = { status: 'editing', target, draft: written }
    update()
  }

  function performEdit(
    command: Extract<GroupNotesCommand, { action: 'cancel-edit' | 'save-edit' | 'set-draft' }>,
  ) {
    if (editor.status === 'closed') return failure('ERR_INVALID_STATE')
    const { target, draft } = editor
    if (command.action === 'save-edit') {
      // With 'Hi' written, a draft of ' Hi ' has nothing to save and is refused. After a failed
      // save the draft still differs from the written text, so save-edit can simply be run again.
      return draft.trim() === written.trim() ? failure('ERR_INVALID_STATE') : save(editor)
    }
    if (command.action === 'cancel-edit') {
      editor = CLOSED
    } else {
      const { text } = command
      // The spaces around the text count here, although they are cut off on saving. A text that is
      // too long leaves the draft as it was.
      if (text.length > LIMITS[target]) return failure('ERR_TEXT_TOO_LONG')
      editor = { status: 'editing', target, draft: text }
    }
    update()
  }

  function perform(requestId: string, command: GroupNotesCommand) {
    update()
    if (flow.data.role === 'former-member') return failure('ERR_NOT_MEMBER')
    // This also refuses cancel-edit during a save: once it is running, a save can't be taken back
    // here.
    if (isReading || editor.status === 'saving') return failure('ERR_BUSY')
    switch (command.action) {
      case 'refresh':
        return refresh(requestId)
      case 'mark-read': {
        const { refreshRequestId, bannerId } = command
        // A receipt from another refresh, or none, is not enough. Dismissing the banner below
        // needs no receipt, only the right banner.
        const isProof = flow.data.readReceipt?.refreshRequestId === refreshRequestId
        return isProof ? markSeen(bannerId) : failure('ERR_INVALID_STATE')
      }
      case 'dismiss-banner':
        return markSeen(command.bannerId)
      case 'begin-edit':
        return beginEdit(command.target)
      default:
        return performEdit(command)
    }
  }

  const receipts = createReceipts({ codeOf: (error) => codeOf(error, 'ERR_GROUP_NOTES_UPDATE') })

  return {
    snapshot: flow.snapshot,
    // A refresh doesn't count as busy here, although perform() refuses commands during one.
    busy: () => editor.status === 'saving',
    start() {
      // The subscription ends with the flow. The observe() after it catches up on what has changed
      // since the flow was created.
      flow.onClose(data.subscribe(observe))
      observe()
    },
    execute: (requestId, command) =>
      receipts(requestId, command, () => perform(requestId, command)),
    close: flow.close,
  }
}
