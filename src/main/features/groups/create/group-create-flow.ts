/*
 * Holds the state of one form that makes a group, from choosing members to the finished
 * conversation. Commands are checked and applied at once against the current snapshot, and changes
 * go out by publishing a new one. Two things run on in the background: contact searches, of which
 * only the latest may change the list, and the creation, which reports through the progress and
 * blocks further commands while it runs. The group's id is fixed when the form opens, so a
 * repeated submit asks for the same group.
 */
import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import {
  GROUP_MAX_SELECTED_CONTACTS,
  GROUP_NAME_MAX_LENGTH,
  type GroupCreateCommand,
  type GroupCreateProgress,
  type GroupCreateScope,
  type GroupCreateSnapshot,
  type GroupPickerContact,
} from '../../../../bridge/groups/index.ts'
import type { AvatarChoice, AvatarDraft, ErrorCode } from '../../../../bridge/index.ts'
import { type AvatarFlow, builtinAvatarRef } from '../../../account/avatars/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import {
  createFlowState,
  createReceipts,
  type FormFlow,
  type FormHandle,
  publicCode,
} from '../../../ipc/index.ts'
import type { GroupCreationPort } from './creation-data.ts'

const PAGE_SIZE = 100

type Step = GroupCreateSnapshot['step']
type Draft = GroupCreateSnapshot['draft']

const warn = (event: string, code: ErrorCode): void =>
  console.warn(`[desktop-group-create] ${event}`, { code })

const assert = (holds: boolean, code: ErrorCode): void => {
  if (!holds) throw new DesktopSessionError(code)
}

export interface GroupCreateResources extends Pick<FormHandle, 'emit'> {
  readonly scope: GroupCreateScope
  readonly avatars: AvatarFlow
  readonly data: GroupCreationPort
}

/** A form in which a group is made: its members are chosen first, then its name and picture. */
export function createGroupCreateFlow(options: GroupCreateResources): FormFlow<GroupCreateCommand> {
  const { scope, emit, avatars, data } = options
  const { session, kind } = scope
  /** The same for every attempt, so that none makes a second group. */
  const groupId = data.newGroupId()
  const flow = createFlowState<GroupCreateSnapshot>(
    session,
    {
      groupId,
      draft: { kind, name: '', avatar: { kind: 'default' }, selectedContactIds: [] },
      step: kind === 'group' ? 'contacts' : 'details',
      search: '',
      contacts: kind === 'group' ? { status: 'loading' } : { status: 'ready', value: [] },
      contactsCursor: null,
      progress: { status: 'idle' },
    },
    emit,
  )
  /** All that the search finds, of which the page has the first ones. */
  let matches: readonly GroupPickerContact[] = []
  // Number of the latest search. An answer that belongs to a lower number is thrown away.
  let lastSearch = 0
  // The last uploaded picture and the grant it came from, so that a new attempt after a failed
  // creation needn't upload it again.
  let uploaded: { readonly grant: string; readonly ref: string } | undefined
  /** Fires when the form is closed: whoever leaves it wants no group. */
  const end = new AbortController()
  flow.onClose(() => end.abort())
  /** Whether a group may be there already. */
  let wasTried = false

  // Merges only the top level, so whoever changes the draft has to pass a whole one.
  const publish = (changes: Partial<GroupCreateSnapshot>) =>
    flow.publish({ ...flow.data, ...changes })
  // An edit also puts the progress back to idle, which clears the failure of an earlier attempt.
  const change = (draft: Partial<Draft>) =>
    publish({ draft: { ...flow.data.draft, ...draft }, progress: { status: 'idle' } })

  function shownContacts(): readonly GroupPickerContact[] {
    const { contacts } = flow.data
    return (contacts.status === 'ready' ? contacts.value : contacts.previous) ?? []
  }

  // Shows the first matches up to the count. Of 250 matches, a count of 200 shows 200 and gives a
  // cursor; a count of 300 shows all 250 and gives none.
  function showContacts(count: number): void {
    const value = matches.slice(0, count)
    const isMore = count < matches.length
    // A page that is as it was keeps its cursor, which may be on its way back.
    const { contactsCursor } = flow.data
    const cursor = isDeepStrictEqual(value, shownContacts()) ? contactsCursor : null
    // A changed page gets a new cursor, so a request with the old one is refused. The same page
    // also gets a new one if a search has cleared its cursor meanwhile.
    publish({
      contacts: { status: 'ready', value },
      contactsCursor: isMore ? (cursor ?? randomUUID()) : null,
    })
  }

  /** Who is no contact any more can't come into the group, nor be seen and taken back. */
  function dropMissing(everybody: readonly GroupPickerContact[]): void {
    const ids = new Set(everybody.map(({ id }) => id))
    const { draft } = flow.data
    const selectedContactIds = draft.selectedContactIds.filter((id) => ids.has(id))
    if (selectedContactIds.length === draft.selectedContactIds.length) return
    // Uses publish and not change: this can happen during a creation, and setting the progress to
    // idle would let commands in while it runs.
    publish({ draft: { ...draft, selectedContactIds } })
  }

  async function load(count: number): Promise<void> {
    const search = ++lastSearch
    try {
      const found = await data.findContacts(flow.data.search)
      // Checked after the wait, since the form may have been closed or a newer search begun in the
      // meantime.
      if (flow.isClosed || search !== lastSearch) return
      matches = found
      // Only a blank search tells who is gone. With a query, chosen people who merely don't match
      // it would be dropped too.
      if (flow.data.search.trim() === '') dropMissing(found)
      showContacts(count)
    } catch {
      if (flow.isClosed || search !== lastSearch) return
      const error = { code: 'ERR_GROUP_CONTACTS_LOAD' } as const
      warn('contacts_failed', error.code)
      const previous = shownContacts()
      // What was shown stays visible beside the error, but without a cursor, as there is no ready
      // list to go on from.
      publish({
        contacts: { status: 'failed', error, ...(previous.length > 0 && { previous }) },
        contactsCursor: null,
      })
    }
  }

  // Asking the same query again, say after a failure, keeps the rows and their number: with 200
  // shown, 200 are loaded. A different query starts empty with one page.
  function search(query: string): void {
    const previous = query === flow.data.search ? shownContacts() : []
    publish({
      search: query,
      contacts: { status: 'loading', ...(previous.length > 0 && { previous }) },
      contactsCursor: null,
    })
    // Must follow the publish, because load reads the query from the snapshot as soon as it is
    // called.
    void load(Math.max(PAGE_SIZE, previous.length))
  }

  /** People get their names and pictures one by one. What is shown stays until it can be replaced. */
  const reload = () => void load(Math.max(PAGE_SIZE, shownContacts().length))

  function select(contactId: string, selected: boolean): void {
    const { selectedContactIds: before } = flow.data.draft
    // Taking somebody out needs no check, so it also works for a person whom the current search
    // doesn't show.
    if (!selected) {
      change({ selectedContactIds: before.filter((id) => id !== contactId) })
      return
    }
    const isOffered = shownContacts().some(({ id, selectable }) => id === contactId && selectable)
    assert(isOffered, 'ERR_FORBIDDEN')
    // Stands before the limit, so ticking a chosen person again is accepted even when the group is
    // full.
    if (before.includes(contactId)) return
    assert(before.length < GROUP_MAX_SELECTED_CONTACTS, 'ERR_GROUP_MEMBER_LIMIT')
    change({ selectedContactIds: [...before, contactId] })
  }

  function setAvatar(choice: AvatarChoice): void {
    const before = flow.data.draft.avatar
    // Resolved before anything is released: a choice that is refused leaves the earlier picture in
    // place.
    const avatar = avatars.resolve(choice)
    if (!avatar) throw new DesktopSessionError('ERR_FILE_GRANT')
    // Only a local picture that gives way to something else is released. Choosing the same grant
    // again keeps both it and its upload.
    const isKept =
      before.kind !== 'local' || (avatar.kind === 'local' && avatar.grant === before.grant)
    if (!isKept) {
      avatars.release(before.grant)
      uploaded = undefined
    }
    change({ avatar })
  }

  async function avatarRefOf(avatar: AvatarDraft): Promise<string | undefined> {
    if (avatar.kind === 'default') return undefined
    if (avatar.kind === 'builtin') return builtinAvatarRef(avatar.id)
    const { grant } = avatar
    // Set only after the upload has succeeded, so a failed one is tried again at the next submit.
    // Closing the form aborts it through the signal.
    if (uploaded?.grant !== grant)
      uploaded = { grant, ref: await avatars.upload(grant, end.signal) }
    return uploaded.ref
  }

  async function create(requestId: string): Promise<void> {
    // Read once: if a contact disappears during the creation, the draft loses them but this
    // attempt goes on with the members it began with.
    const { draft } = flow.data
    const { avatar, selectedContactIds } = draft
    const show = (progress: GroupCreateProgress) => publish({ progress })
    const fail = (status: 'avatar-failed' | 'create-failed', event: string, code: ErrorCode) => {
      if (flow.isClosed) return
      warn(event, code)
      show({ status, requestId, error: { code } })
    }

    const isUploaded = avatar.kind !== 'local' || uploaded?.grant === avatar.grant
    show({ status: isUploaded ? 'creating' : 'uploading-avatar', requestId })
    let avatarRef: string | undefined
    try {
      avatarRef = await avatarRefOf(avatar)
    } catch {
      return fail('avatar-failed', 'upload_failed', 'ERR_GROUP_AVATAR_UPLOAD')
    }
    if (flow.isClosed) return // cancelled meanwhile
    show({ status: 'creating', requestId })
    // Read before it is set, so the first attempt passes false. It is set before the request
    // because even a failed request may have made the group; a failed upload never gets here and
    // leaves it as it was.
    const retry = wasTried
    wasTried = true
    try {
      const conversationId = await data.submit({
        groupId,
        kind,
        name: draft.name.trim(),
        selectedContactIds,
        ...(avatarRef !== undefined && { avatarRef }),
        retry,
      })
      show({ status: 'created', requestId, conversationId })
    } catch {
      fail('create-failed', 'creation_failed', 'ERR_GROUP_CREATE_FAILED')
    }
  }

  const isRunning = ({ status }: GroupCreateProgress): boolean =>
    status === 'uploading-avatar' || status === 'creating'
  // A form whose group is made counts as busy too, so it takes no further commands and can't
  // submit again.
  const busy = () => isRunning(flow.data.progress) || flow.data.progress.status === 'created'

  /** Never waits, so commands take effect in the order in which they come. */
  function perform(requestId: string, command: GroupCreateCommand): undefined {
    const { draft, step, contacts, contactsCursor } = flow.data
    const hasMembers = kind === 'privacy' || draft.selectedContactIds.length > 0
    const at = (expected: Step) => assert(step === expected, 'ERR_INVALID_STATE')
    assert(!busy(), 'ERR_BUSY')

    switch (command.action) {
      case 'search-contacts':
        at('contacts')
        search(command.query)
        break
      case 'load-more-contacts': {
        // While contacts load or after a failure there is no next page, whatever cursor is sent.
        const isNext = contacts.status === 'ready' && command.cursor === contactsCursor
        assert(step === 'contacts' && isNext, 'ERR_CURSOR_INVALID')
        showContacts(shownContacts().length + PAGE_SIZE)
        break
      }
      case 'select-contact':
        at('contacts')
        select(command.contactId, command.selected)
        break
      case 'next':
        at('contacts')
        assert(hasMembers, 'ERR_GROUP_MEMBERS_REQUIRED')
        publish({ step: 'details' })
        break
      case 'back':
        at('details')
        assert(kind === 'group', 'ERR_INVALID_STATE')
        publish({ step: 'contacts', progress: { status: 'idle' } })
        break
      case 'set-name':
        at('details')
        // Counts the name as typed, blanks included, though submit trims it.
        assert(command.name.length <= GROUP_NAME_MAX_LENGTH, 'ERR_GROUP_NAME_TOO_LONG')
        change({ name: command.name })
        break
      case 'set-avatar':
        at('details')
        setAvatar(command.avatar)
        break
      case 'submit':
        at('details')
        assert(draft.name.trim() !== '', 'ERR_GROUP_NAME_REQUIRED')
        assert(hasMembers, 'ERR_GROUP_MEMBERS_REQUIRED')
        assert(avatars.resolve(draft.avatar) !== undefined, 'ERR_FILE_GRANT')
        // Not awaited, so the command is answered while the creation goes on. The progress is
        // published before create first waits, so the next command already meets a busy form.
        void create(requestId)
        break
      default:
        // Fails type checking when an action is added without a case here.
        command satisfies never
    }
  }

  const receipts = createReceipts({
    // True only for the request whose creation is running at this moment.
    keeps(requestId) {
      const { progress } = flow.data
      return isRunning(progress) && 'requestId' in progress && progress.requestId === requestId
    },
    codeOf: (error) =>
      publicCode(error, () => error instanceof DesktopSessionError, 'ERR_GROUP_CREATE_FAILED'),
  })

  return {
    avatars,
    busy,
    snapshot: flow.snapshot,

    start() {
      if (kind === 'privacy') return
      // Watching starts before the first search, so a change during that search starts a newer
      // one, whose answer wins. The watch ends when the form closes.
      flow.onClose(data.watchContacts(reload))
      search('')
    },

    execute: (requestId, command) =>
      receipts(requestId, command, () => perform(requestId, command)),

    close: flow.close,
  }
}
