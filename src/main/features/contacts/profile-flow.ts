/*
 * Runs one open profile page: it publishes snapshots of the person, the dialog, the latest notice
 * and the chat last opened, and carries out the page's commands. News of the person arrives
 * through `update`, which calls `read` and turns whatever it throws into a state by way of `fail`.
 * Commands pass the receipts, then a serial queue, then `perform`. A save runs on outside that
 * queue, so its phase in the editor is what holds back other commands. Subscriptions are held only
 * while the window is in the foreground.
 */
import type { AppCore } from '@quorl/app-core/api'
import { createSerialQueue, type ErrorCode, hasCode, limitIdentityField } from '@quorl/app-core/lib'
import {
  CONTACT_REMARK_MAX_UNITS,
  type ContactEditor,
  type ContactProfile,
  type ContactProfileCommand,
  type ContactProfileSnapshot,
  type ContactProfileTarget,
} from '../../../bridge/contacts/index.ts'
import type { DesktopSession } from '../../../bridge/index.ts'
import type { DesktopOwner } from '../../account/owner/index.ts'
import {
  createFlowState,
  createReceipts,
  type FormFlow,
  type FormHandle,
  failure,
  type WindowController,
} from '../../ipc/index.ts'
import { createContactEditor, fitsRelation } from './contact-editor.ts'
import { PROFILE_FAILURES, REVOKING, reportingCodeOf } from './failures.ts'
import { whileInForeground } from './foreground.ts'
import type { ProfileAccess } from './profile-data.ts'

export interface ProfileFlowOptions {
  readonly owner: Pick<DesktopOwner<AppCore>, 'use'>
  readonly session: DesktopSession
  readonly target: ContactProfileTarget
  readonly access: ProfileAccess
  readonly window: Pick<WindowController, 'subscribe'>
  readonly handle: FormHandle
  copyText(text: string): Promise<void>
}

/** Whoever is gone in one of these ways takes the page's profile along. */
const LOST: readonly ErrorCode[] = [...REVOKING, 'ERR_DESKTOP_STOPPED', 'ERR_GROUP_NOT_FOUND']

/**
 * Keyed by the status that the editor had when the save began: a saved 'editing-remark' gives the
 * notice 'remark-saved'.
 */
const SAVED = {
  adding: 'added',
  'editing-remark': 'remark-saved',
  'confirming-remove': 'removed',
} as const

const codeOf = reportingCodeOf(PROFILE_FAILURES)

/**
 * While a profile loads or has failed, this is the earlier value, or undefined if none was kept.
 */
const shownOf = ({ profile }: ContactProfileSnapshot): ContactProfile | undefined =>
  profile.status === 'ready' ? profile.value : profile.previous

/** One person as a window shows them, with the dialogs in which they are added, named and removed. */
export function profileFlow(options: ProfileFlowOptions): FormFlow<ContactProfileCommand> {
  const { owner, session, target, access, window, handle, copyText } = options
  // Decides three things below: whether a removal ends the page, whether ERR_BUSY is waited out,
  // and whether a dialog that no longer fits is closed.
  const isInChat = target.kind !== 'contact' && target.kind !== 'lookup-result'
  const flow = createFlowState<ContactProfileSnapshot>(
    session,
    { profile: { status: 'loading' }, editor: { status: 'closed' }, notice: null, opened: null },
    handle.emit,
  )
  const inTurn = createSerialQueue()
  const dialogs = createContactEditor(target.kind === 'conversation')
  let isInForeground = false
  // At most one subscription is held at a time, and `what` tells which of the two kinds it is.
  let following: { readonly what: 'access' | 'person'; release(): void } | undefined

  const change = (part: Partial<ContactProfileSnapshot>) => flow.publish({ ...flow.data, ...part })
  const edit = (editor: ContactEditor) => change({ editor })

  /** A contact who was removed from the list has no profile there any more. */
  const isFinished = () => !isInChat && flow.data.notice?.kind === 'removed'

  function unfollow(): void {
    // The field is cleared before the release, so a call that comes back here meanwhile finds
    // nothing to release a second time.
    const ending = following
    following = undefined
    ending?.release()
  }

  function follow(what: 'access' | 'person'): void {
    // Asking again for what is already followed does nothing, which is why each successful `read`
    // can end with this call.
    if (!isInForeground || flow.isClosed || following?.what === what) return
    unfollow()
    const release = what === 'person' ? access.subscribe(update) : access.watchAccess(update)
    following = { what, release }
  }

  function fail(error: unknown): void {
    const { editor } = flow.data
    const isRemoving = editor.status === 'confirming-remove' && editor.phase === 'saving'
    // While a removal is being saved, the contact can vanish before the save has returned. That is
    // the expected outcome, and `save` publishes it, so no failure is shown.
    if (isRemoving && hasCode(error, 'ERR_CONTACT_NOT_FOUND')) return
    if (hasCode(error, ...LOST)) {
      flow.invalidate()
    } else if (isInChat && hasCode(error, 'ERR_BUSY')) {
      // The page goes back to loading without a previous value, and the watch on the access calls
      // `update` when there is something new to read.
      change({ profile: { status: 'loading' } })
      follow('access')
    } else {
      const previous = shownOf(flow.data)
      const code = codeOf(error)
      change({ profile: { status: 'failed', error: { code }, ...(previous && { previous }) } })
    }
  }

  function read(): void {
    handle.assertForm()
    const value = access.read()
    // Without this release, the `follow` at the end would see 'person' already followed and keep
    // the old subscription. From 'contact' to 'blocked' the comparison is false against true, so
    // it is dropped and made anew.
    const before = shownOf(flow.data)
    // Blocked people are followed in another way.
    if (before && (before.relation === 'blocked') !== (value.relation === 'blocked')) unfollow()
    const { editor } = flow.data
    // In a chat the relation can change beneath an open dialog, which then closes if it does not
    // fit. Outside a chat the dialog stays.
    const isKept = !isInChat || fitsRelation(editor, value)
    change({
      profile: { status: 'ready', value },
      editor: isKept ? editor : { status: 'closed' },
    })
    follow('person')
  }

  function update(): void {
    if (flow.isClosed || isFinished()) return
    try {
      read()
    } catch (error) {
      fail(error)
    }
  }

  async function refresh(): Promise<void> {
    const previous = shownOf(flow.data)
    change({ profile: { status: 'loading', ...(previous && { previous }) } })
    try {
      await access.refresh()
      handle.assertForm()
      read()
    } catch (error) {
      // The form is checked after the wait on this path too, before a failure is published for it.
      handle.assertForm()
      fail(error)
    }
  }

  async function write(editor: ContactEditor): Promise<void> {
    // An editor without a remark is the dialog that confirms a removal. For the others the remark
    // is trimmed before it is limited, so outer spaces do not use up its length.
    if (!('remark' in editor)) return access.remove()
    const remark = limitIdentityField(editor.remark.trim(), CONTACT_REMARK_MAX_UNITS)
    await (editor.status === 'adding' ? access.add(remark) : access.setRemark(remark))
  }

  /** Nobody waits for it: snapshots tell. */
  async function save(
    requestId: string,
    editor: Exclude<ContactEditor, { status: 'closed' }>,
  ): Promise<void> {
    // This runs before the first wait, so the next command in the queue already finds the phase
    // 'saving' and is answered with ERR_BUSY.
    edit({ ...editor, phase: 'saving', requestId })
    try {
      await owner.use(session, () => write(editor))
      if (flow.isClosed) return
      handle.assertForm()
      const isGone = editor.status === 'confirming-remove' && !isInChat
      // Somebody removed from the list is not read again: following stops, the old profile is
      // dropped, and the notice 'removed' makes `isFinished` true, so later updates are ignored.
      // In a chat the person is read anew with the relation they have now.
      if (isGone) unfollow()
      else update()
      change({
        editor: { status: 'closed' },
        notice: { kind: SAVED[editor.status], requestId },
        ...(isGone && { profile: { status: 'loading' } }),
      })
    } catch (error) {
      if (flow.isClosed) return
      if (hasCode(error, ...LOST)) return flow.invalidate()
      const code = codeOf(error, 'ERR_CONTACT_SAVE_FAILED')
      // The spread keeps the remark that was typed, and since the phase is no longer 'saving', the
      // same dialog can be submitted again.
      edit({ ...editor, phase: 'failed', requestId, error: { code } })
    }
  }

  async function copy(requestId: string, field: 'did' | 'username', text: string | undefined) {
    if (!text) return failure('ERR_ARGUMENT')
    try {
      await copyText(text)
    } catch (error) {
      return failure(codeOf(error, 'ERR_CONTACT_COPY_FAILED'))
    }
    change({ notice: { kind: `${field}-copied`, requestId } })
  }

  async function perform(requestId: string, command: ContactProfileCommand) {
    handle.assertForm()
    const { editor } = flow.data
    if (isFinished()) return failure('ERR_CONTACT_NOT_FOUND')
    if (editor.status !== 'closed' && editor.phase === 'saving') return failure('ERR_BUSY')
    // Refreshing comes before the read below, because that read may throw for the very profile
    // that is to be refreshed.
    if (command.action === 'refresh') {
      await refresh()
      return
    }
    const profile = access.read()
    switch (command.action) {
      case 'open-chat': {
        const conversationId = await owner.use(session, async () => access.openChat())
        // The value is not needed. If the person can no longer be read after the wait, this throws
        // and `opened` is not published.
        access.read()
        change({ opened: { requestId, conversationId } })
        break
      }
      case 'set-muted':
        await owner.use(session, async () => access.setMuted(command.value))
        update()
        break
      case 'copy':
        return copy(requestId, command.field, profile[command.field])
      case 'submit-editor':
        if (!('remark' in editor)) return failure('ERR_INVALID_STATE')
        // Not awaited, so the queue moves on and the command is answered while the save is still
        // running.
        void save(requestId, editor)
        break
      case 'confirm-remove':
        if (editor.status !== 'confirming-remove') return failure('ERR_INVALID_STATE')
        void save(requestId, editor)
        break
      default: {
        const next = dialogs.next(editor, command, profile)
        if (typeof next === 'string') return failure(next)
        edit(next)
      }
    }
  }

  const receipts = createReceipts({
    keeps(requestId) {
      const { editor } = flow.data
      // True only while the save that this very request started is running; once it has succeeded
      // or failed, the answer is false.
      return 'requestId' in editor && editor.phase === 'saving' && editor.requestId === requestId
    },
    codeOf: (error) => codeOf(error, 'ERR_CONTACT_PROFILE_COMMAND'),
  })

  return {
    /** In a window that nobody looks at, what was read first may be old. */
    snapshot() {
      if (flow.data.profile.status === 'ready') update()
      handle.assertForm()
      return flow.snapshot()
    },

    start() {
      try {
        // The window does not count as in the foreground yet, so this first read subscribes to
        // nothing. Errors that leave no page to show are thrown to whoever opens the form; others
        // become a failed profile.
        read()
      } catch (error) {
        if (hasCode(error, ...LOST, 'ERR_CAPABILITY_UNAVAILABLE')) throw error
        fail(error)
      }
      flow.onClose(
        whileInForeground(window, () => {
          // The flag has to be set before `update`, since `follow` does nothing without it. On the
          // way out it is cleared first, so that nothing subscribes again.
          isInForeground = true
          update()
          return () => {
            isInForeground = false
            unfollow()
          }
        }),
      )
    },

    execute: (requestId, command) =>
      receipts(requestId, command, () => inTurn(() => perform(requestId, command))),

    close: flow.close,
  }
}
