/*
 * Keeps the view of one profile in step with the main process and turns its snapshots into events.
 * `receive` stores each snapshot and compares it with the one before, so that only what is new is
 * told. Commands go through `execute`, which runs them in turn. A typed remark is laid over the
 * snapshot as a draft until the main process has answered for it, and `unsent` remembers it if it
 * was refused. When the flow ends, the view is either emptied or left as a failed load that can be
 * opened again.
 */
import type {
  ContactEditor,
  ContactProfileCommand,
  ContactProfileSnapshot,
  ContactProfileTarget,
  ContactsClients,
} from '../../bridge/contacts/index.ts'
import type { DesktopSession, ErrorCode } from '../../bridge/index.ts'
import { createStore, isSessionOver, latest, openFlow } from '../state/index.ts'

export interface ContactProfileView {
  readonly snapshot: ContactProfileSnapshot
  /** Whether the main process has told anything yet. */
  readonly received: boolean
  /** The remark as the user has just typed it. It is shown in place of the editor's. */
  readonly draft?: string
  /** Another one after each failure: whoever submits only once may do so again. */
  readonly retryKey?: string
  /** Why the editor's last command was refused. */
  readonly commandFailure?: {
    readonly requestId: string
    readonly error: { readonly code: ErrorCode }
  }
}

/** Each is told once, however often the main process repeats itself. */
export interface ContactProfileEvents {
  /**
   * Also told with false when the flow ends or is closed while an editor is open.
   */
  onEditorChange?(isEditing: boolean): void
  onLoadFailure?(code: ErrorCode): void
  onNotice(kind: NonNullable<ContactProfileSnapshot['notice']>['kind'], requestId: string): void
  onError(code: ErrorCode, action: ContactProfileCommand['action']): void
  onOpened(conversationId: string): void
  onAdded?(contactId: string): void
  /** The session is over, or whoever it was about is gone. */
  onInvalidated(): void
}

interface ContactProfileOptions {
  api: ContactsClients['profile']
  session: DesktopSession
  target: ContactProfileTarget
  events: ContactProfileEvents
}

/**
 * Stands in for the earlier snapshot when there is none, so whatever the first one already
 * contains counts as new.
 */
const INITIAL: ContactProfileSnapshot = {
  profile: { status: 'loading' },
  editor: { status: 'closed' },
  notice: null,
  opened: null,
}

/**
 * The keys are spelled out as undefined because an update is merged: a key left out would keep its
 * old value.
 */
const NO_EDITS = { draft: undefined, retryKey: undefined, commandFailure: undefined }

/** They are refused to the editor, which says so itself. */
const OF_EDITOR: readonly string[] = [
  'submit-editor',
  'confirm-remove',
  'set-remark',
] satisfies ContactProfileCommand['action'][]

/**
 * Editors without a remark, such as the closed one, give undefined, which as a draft means that
 * there is none.
 */
const remarkOf = (editor: ContactEditor): string | undefined =>
  'remark' in editor ? editor.remark : undefined

export type ContactProfileControl = ReturnType<typeof createContactProfile>

/** Somebody's profile with its editors. Everything in it is the main process's. */
export function createContactProfile({ api, session, target, events }: ContactProfileOptions) {
  const view = createStore<ContactProfileView>({ snapshot: INITIAL, received: false })
  // Number of the newest key typed. Work for an older number must leave the draft alone.
  let drafts = 0
  /** What was typed last, until the main process has it. */
  let unsent: string | undefined
  // Request id of an "added" notice whose contact id has not come yet.
  let addition: string | undefined

  const isEditing = () => view.get().snapshot.editor.status !== 'closed'

  function receive(data: ContactProfileSnapshot, before = INITIAL): void {
    const { profile, editor, notice, opened } = data
    // Has to be read before the update, since `isEditing` looks at the view.
    const wasEditing = isEditing()
    view.update({ snapshot: data, received: true })

    // A failure is new if the load had not failed before or had failed with another code. The same
    // code twice in a row is told once.
    if (
      profile.status === 'failed' &&
      !(before.profile.status === 'failed' && before.profile.error.code === profile.error.code)
    ) {
      events.onLoadFailure?.(profile.error.code)
    }
    // Only opening and closing count. Either way, text typed into the earlier editor must not
    // reach the next one.
    if (isEditing() !== wasEditing) {
      unsent = undefined
      view.update(NO_EDITS)
      events.onEditorChange?.(!wasEditing)
    }
    if (editor.status !== 'closed' && editor.phase === 'failed') {
      const { requestId, error, status } = editor
      const old = before.editor
      // The request id decides, not the code: a second attempt that fails for the same reason is
      // told again.
      const isOld = old.status !== 'closed' && old.phase === 'failed' && old.requestId === requestId
      if (!isOld) {
        view.update({ retryKey: requestId })
        events.onError(
          error.code,
          status === 'confirming-remove' ? 'confirm-remove' : 'submit-editor',
        )
      }
    }
    if (notice && notice.requestId !== before.notice?.requestId) {
      // The notice may arrive before the profile has its contact id. The request id is kept, and
      // later snapshots that still carry this notice are tried as well.
      if (notice.kind === 'added') addition = notice.requestId
      events.onNotice(notice.kind, notice.requestId)
    }
    if (addition && notice?.requestId === addition) {
      const contactId = profile.status === 'ready' && profile.value.contactId
      if (contactId) {
        // Without this, each further snapshot with the same notice would tell it again.
        addition = undefined
        events.onAdded?.(contactId)
      }
    }
    if (opened && opened.requestId !== before.opened?.requestId) {
      events.onOpened(opened.conversationId)
    }
  }

  const flow = openFlow({
    open: () => api({ session, target }),
    session,
    receive,
    // A refusal costs only the one command unless the session is over. For the editor's own
    // commands the reason is also put into the view.
    refused(code, { action }, requestId) {
      if (isSessionOver(code)) {
        flow.end(code)
        return
      }
      const commandFailure = { requestId, error: { code } }
      view.update({ retryKey: requestId, ...(OF_EDITOR.includes(action) && { commandFailure }) })
      events.onError(code, action)
    },
    // No code, or one that means the session is over, empties the view. Any other leaves a failed
    // load, from which refresh can start anew.
    ended(code) {
      const wasEditing = isEditing()
      const isOver = !code || isSessionOver(code)
      // Taken before the view is overwritten, so the profile known so far travels along inside the
      // failed load.
      const previous = latest(view.get().snapshot.profile)
      // Otherwise a submit after reopening would first send text from the lost editor.
      unsent = undefined
      view.update({
        ...NO_EDITS,
        ...(isOver
          ? { snapshot: INITIAL, received: false }
          : { snapshot: { ...INITIAL, profile: { status: 'failed', error: { code }, previous } } }),
      })
      if (wasEditing) events.onEditorChange?.(false)
      if (isOver) {
        events.onInvalidated()
        return
      }
      console.warn('[workspace-contact-profile] load_failed', { code })
      events.onLoadFailure?.(code)
    },
  })

  // Tells whether the command was accepted. Any accepted command also takes back the last refusal
  // shown.
  async function send(command: ContactProfileCommand): Promise<boolean> {
    const receipt = await flow.send(command)
    if (receipt) view.update({ commandFailure: undefined })
    return receipt !== undefined
  }

  async function sendRemark(remark: string): Promise<boolean> {
    // Noted before sending, so that a refusal leaves it here for the next submit. Both callers run
    // in turn, so no newer remark is wiped when this one is accepted.
    unsent = remark
    const isAccepted = await send({ action: 'set-remark', remark })
    if (isAccepted) unsent = undefined
    return isAccepted
  }

  /** Shows the text at once, and then what the main process has made of it. */
  async function type(remark: string): Promise<void> {
    const draft = ++drafts
    view.update({ draft: remark })
    await flow.inTurn(async () => {
      // After "a", "ab" and "abc" typed in a row, all three are sent but only the third gets past
      // this line.
      if (!(await sendRemark(remark)) || draft !== drafts) return
      // The editor already says the same, so the draft can go without the text changing on screen.
      if (remarkOf(view.get().snapshot.editor) === remark) {
        view.update({ draft: undefined })
        return
      }
      // The snapshot in the view may be late, or the main process may have altered the text.
      // Asking for the current one settles which.
      const answer = await flow.ask((handle) => handle.getSnapshot())
      // Another key may have been typed during the wait, and its draft must stand.
      if (answer?.ok && draft === drafts) {
        view.update({ draft: remarkOf(answer.value.data.editor) })
      }
    })
  }

  return {
    view,

    /** Each command waits for those before it. What becomes of it is in the view. */
    async execute(command: ContactProfileCommand): Promise<void> {
      // There is no handle to send to after a failure, so the profile is opened again and shows as
      // loading meanwhile.
      if (command.action === 'refresh' && !flow.isOpen()) {
        view.update({ snapshot: INITIAL })
        await flow.reopen()
        return
      }
      if (command.action === 'set-remark') {
        await type(command.remark)
        return
      }
      await flow.inTurn(async () => {
        // These two build on the remark in the main process. If it still lacks the typed one, that
        // goes first, and a second refusal stops the command, so an outdated remark is not saved.
        const needsRemark =
          command.action === 'submit-editor' || command.action === 'request-remove'
        if (needsRemark && unsent !== undefined && !(await sendRemark(unsent))) return
        await send(command)
      })
    },

    // An editor that is still open is reported as closed first, so that no listener is left
    // believing it is being edited.
    close(): void {
      if (isEditing()) events.onEditorChange?.(false)
      flow.close()
    },
  }
}
