/*
 * Plays the info page and the notes of one group, with a separate query for each. Both clients
 * send commands through `answering`, which logs them in one shared list, asks `refuse`, and then
 * runs `changeGroup` or `changeNotes` to publish the new state. The queries are created once per
 * fake, so opening a client again shows the state left by earlier commands. Outcomes that the
 * handlers don't produce are published by the test through `change` and `write`.
 */
import { shellAsset } from '@quorl/ui-shared/assets'
import type {
  GroupEntry,
  GroupInfoCommand,
  GroupInfoEditor,
  GroupInfoProfile,
  GroupInfoSnapshot,
  GroupManagementClient,
  GroupNotesCommand,
  GroupNotesState,
  GroupsClient,
} from '../../bridge/groups/index.ts'
import type { DesktopSession, ErrorCode } from '../../bridge/index.ts'
import { chosenPicture, fakePictures } from './fake-pictures.ts'
import { fakeQuery } from './fake-query.ts'

const available: GroupEntry = { state: 'available' }
const hidden: GroupEntry = { state: 'hidden' }
const deferred: GroupEntry = { state: 'deferred', batch: 'C-06' }
const TEXT = '周六七点半在西山地铁站集合。\n请带够水和防滑的鞋子，雨天顺延到周日。'

/**
 * The starting profile, which `changeGroup` also reads again when editing begins or the mute
 * setting changes. Its entries mix available, hidden and deferred ones, so a page has all three
 * states to render.
 */
const PROFILE: GroupInfoProfile = {
  kind: 'group',
  conversationId: '4',
  name: '周末徒步小分队与他们的朋友们',
  role: 'owner',
  memberCount: { status: 'ready', value: 12 },
  muted: false,
  entries: {
    edit: available,
    members: available,
    addMembers: available,
    invite: available,
    joinRequests: deferred,
    moderation: deferred,
    announcement: available,
    description: available,
    media: available,
    leave: hidden,
    dissolve: deferred,
    search: { state: 'deferred', batch: 'C-07' },
    call: hidden,
  },
  announcement: TEXT,
  settings: { kind: 'group', confirmJoin: true, muteAll: false },
}

/**
 * The announcement's time is taken when the module loads, two hours (7,200,000 ms) back, so it
 * reads as recent in any run. The description is ready but empty, which gives tests the
 * nothing-written-yet case.
 */
const NOTES: GroupNotesState = {
  kind: 'group',
  role: 'owner',
  banner: { visible: true, bannerId: '1.a' },
  announcement: {
    status: 'ready',
    value: {
      text: TEXT,
      publishedAt: Date.now() - 7_200_000,
      publisher: { kind: 'member', name: '韩梅梅', avatarUrl: shellAsset('groupInfoAvatar').src },
    },
  },
  description: { status: 'ready', value: '' },
  editor: { status: 'closed' },
}

/**
 * The editor states that carry a draft; `edit` needs this type because it merges loosely typed
 * changes.
 */
type OpenEditor = Exclude<GroupInfoEditor, { status: 'closed' }>

/** What there is to know of a group that the account owns, and what is written about it. */
export function fakeGroupInfo(session: DesktopSession) {
  const commands: (GroupInfoCommand | GroupNotesCommand)[] = []
  const info = fakeQuery<GroupInfoSnapshot>(session, {
    profile: { status: 'ready', value: PROFILE },
    editor: { status: 'closed' },
    isSaving: false,
  })
  const notes = fakeQuery<GroupNotesState>(session, NOTES)

  const fake = {
    /** What the page has asked for, in this order. */
    commands,
    /** Gives the code with which a command is refused. */
    refuse: (_: GroupInfoCommand | GroupNotesCommand): ErrorCode | undefined => undefined,
    view: () => info.get(),
    texts: () => notes.get(),
    // Merges at the top level: a new `editor` or `profile` replaces the old one whole, so callers
    // must pass complete values.
    change: (changes: Partial<GroupInfoSnapshot>) => info.publish({ ...info.get(), ...changes }),
    write: (changes: Partial<GroupNotesState>) => notes.publish({ ...notes.get(), ...changes }),
    // Goes through `emit` with an "invalidated" change instead of publishing a snapshot, as does
    // `loseNotes` for the other query.
    invalidate: () => info.emit({ kind: 'invalidated' }),
    loseNotes: () => notes.emit({ kind: 'invalidated' }),
  }

  // Ignored while the editor is closed, since there is no draft to change. Otherwise it merges the
  // changes into the draft, keeps `pendingFields`, and clears earlier failures because the user
  // has typed since.
  function edit(changes: object): void {
    const { editor } = info.get()
    if (editor.status === 'closed') return
    const draft = { ...editor.draft, ...changes } as OpenEditor['draft']
    fake.change({ editor: { ...editor, status: 'editing', draft, failures: [] } })
  }

  function changeGroup(command: GroupInfoCommand): void {
    if (command.action === 'begin-edit') {
      // The draft begins from the constant profile, not from the current snapshot. A null avatar
      // stands until a picture is chosen.
      const { name } = PROFILE
      const draft = { kind: 'group', name, avatar: null, confirmJoin: true } as const
      fake.change({ editor: { status: 'editing', draft, pendingFields: [], failures: [] } })
    }
    if (command.action === 'cancel-edit' || command.action === 'leave-edit') {
      fake.change({ editor: { status: 'closed' } })
    }
    if (command.action === 'set-name') edit({ name: command.name })
    if (command.action === 'set-confirm-join') edit({ confirmJoin: command.value })
    if (command.action === 'set-avatar') edit({ avatar: chosenPicture(command.avatar) })
    if (command.action === 'set-muted') {
      // Built from `PROFILE`, so the published profile equals the constant in everything but
      // `muted`, whatever a test had put there before.
      const value = { ...PROFILE, muted: command.value }
      fake.change({ profile: { status: 'ready', value } })
    }
  }

  function changeNotes(command: GroupNotesCommand, requestId: string): void {
    const { banner, editor, announcement, description } = notes.get()
    // Answers a refresh only while the banner shows. The receipt ties the request id to the banner
    // id, so the page can tell which refresh and which banner it belongs to.
    if (command.action === 'refresh' && banner.visible) {
      const { bannerId } = banner
      fake.write({ readReceipt: { refreshRequestId: requestId, bannerId } })
    }
    if (command.action === 'mark-read' || command.action === 'dismiss-banner') {
      // The explicit undefined matters: `write` spreads the changes over the old state, and
      // leaving the key out would keep the old receipt.
      fake.write({ banner: { visible: false }, readReceipt: undefined })
    }
    if (command.action === 'begin-edit') {
      const { target } = command
      const written = announcement.status === 'ready' ? announcement.value?.text : undefined
      // The draft opens with the text as it stands: the description's value, or the announcement's
      // text, or an empty string if that is not ready or not written.
      const draft = target === 'description' ? description.value : (written ?? '')
      fake.write({ editor: { status: 'editing', target, draft } })
    }
    if (command.action === 'set-draft' && editor.status !== 'closed') {
      const { target } = editor
      fake.write({ editor: { status: 'editing', target, draft: command.text } })
    }
    if (command.action === 'save-edit' && editor.status !== 'closed') {
      const value = editor.draft
      // Saving a description stores the draft: open it, type "abc", save, and the description is
      // "abc". Saving an announcement only closes the editor, since spreading `false` adds
      // nothing; a test publishes the new text with `write`.
      fake.write({
        editor: { status: 'closed' },
        ...(editor.target === 'description' && { description: { status: 'ready', value } }),
      })
    }
    if (command.action === 'cancel-edit') fake.write({ editor: { status: 'closed' } })
  }

  // Wraps a handler as an `execute` method. The handler runs before the answer is returned, so the
  // new state is already published when the caller's await ends. A refusal skips the handler,
  // though the command stays in the log.
  const answering =
    <Command extends GroupInfoCommand | GroupNotesCommand>(
      run: (command: Command, requestId: string) => void,
    ) =>
    async ({ requestId, command }: { requestId: string; command: Command }) => {
      commands.push(command)
      const code = fake.refuse(command)
      if (code) return { ok: false, error: { code } } as const
      run(command, requestId)
      return { ok: true, value: { outcome: 'accepted', requestId } } as const
    }

  const openInfo: GroupsClient['info'] = async (scope) => ({
    ok: true,
    value: {
      scope,
      getSnapshot: info.getSnapshot,
      subscribe: info.subscribe,
      execute: answering(changeGroup),
      avatars: fakePictures,
      close() {},
    },
  })
  const openNotes: GroupManagementClient['notes'] = async (scope) => ({
    ok: true,
    value: {
      scope,
      getSnapshot: notes.getSnapshot,
      subscribe: notes.subscribe,
      execute: answering(changeNotes),
      close() {},
    },
  })
  return Object.assign(fake, { info: openInfo, notes: openNotes })
}
