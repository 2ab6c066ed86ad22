/*
 * Plays the user's own profile in memory. A command that comes in through execute is recorded,
 * then either refused with a code the test has set or passed to run, which publishes the next
 * snapshot. Editing goes through the snapshot's editor: begin-edit opens it, the set commands
 * replace it, and submit writes its value into the profile and closes it. A test holds the same
 * query, so it can read or change the state alongside the form.
 */
import type { DesktopSession, ErrorCode } from '../../bridge/index.ts'
import type {
  MyProfileCommand,
  MyProfileHandle,
  MyProfileSnapshot,
  MyProfileView,
  ProfilesClient,
} from '../../bridge/profile/index.ts'
import { chosenPicture, fakePictures } from './fake-pictures.ts'
import { fakeQuery } from './fake-query.ts'

const closed = { status: 'closed' } as const
const available = { available: true } as const

/** The own profile, which takes what it is given but for a name that is too short or taken. */
export function fakeProfile(session: DesktopSession) {
  // The first seven characters of the account are cut off. Without an account the did is empty and
  // its short form is just the ellipsis; abcdefghij would become abc…hij.
  const did = session.account?.slice(7) ?? ''
  const profile: MyProfileView = {
    did,
    shortDid: `${did.slice(0, 3)}…${did.slice(-3)}`,
    title: '李雷',
    nickname: '李雷',
    owner: { kind: 'google', email: 'lilei@example.org' },
    cardQr: `quorl://did/${did}`,
  }
  const query = fakeQuery<MyProfileSnapshot>(session, {
    profile: { status: 'ready', value: profile },
    editor: closed,
    share: closed,
    isSaving: false,
  })
  // Holds the refused commands too, in the order they came.
  const commands: MyProfileCommand[] = []
  // Maps an action to the error it is to fail with. An entry holds for each later command of that
  // action until the test removes it.
  const refused = new Map<MyProfileCommand['action'], ErrorCode>()

  // Merges at the top level alone, so an editor or share given here replaces the old one whole.
  const change = (changes: Partial<MyProfileSnapshot>) =>
    query.publish({ ...query.get(), ...changes })

  // Profile, closed editor and notice go out in one publish, so no listener sees a saved value
  // with the editor still open. With a profile that isn't ready nothing happens and the editor
  // stays as it is.
  function saved(changes: Partial<MyProfileView>, notice: MyProfileSnapshot['notice']): void {
    const { profile } = query.get()
    if (profile.status !== 'ready') return
    const value = { ...profile.value, ...changes }
    change({ profile: { ...profile, value }, editor: closed, notice })
  }

  // Works from the editor as it was on entry. Its status matches one branch at most, and a closed
  // editor matches none.
  function submit(requestId: string): void {
    const { editor } = query.get()
    if (editor.status === 'nickname') {
      const { value } = editor
      // The title follows the nickname, so both are written together.
      saved({ nickname: value, title: value }, { kind: 'nickname-saved', requestId })
    }
    if (editor.status === 'username') {
      // The name taken plays the one already in use: the editor stays open with its value and gets
      // the issue.
      if (editor.value === 'taken') change({ editor: { ...editor, issue: 'taken' } })
      else saved({ username: editor.value }, { kind: 'username-saved', requestId })
    }
    // Without a selection, as right after begin-edit, there is nothing to save and the editor
    // stays open.
    if (editor.status === 'avatar' && editor.selection) {
      saved({ avatarUrl: editor.selection.displayUrl }, { kind: 'avatar-saved', requestId })
    }
  }

  function run(command: MyProfileCommand, requestId: string): void {
    const { profile } = query.get()
    // The profile starts without a username, so its editor opens with an empty text.
    const { nickname = '', username = '' } = profile.status === 'ready' ? profile.value : {}
    const phase = 'editing' as const
    switch (command.action) {
      case 'begin-edit': {
        const { field: status } = command
        if (status === 'avatar') change({ editor: { status, phase, selection: null } })
        else if (status === 'nickname') change({ editor: { status, phase, value: nickname } })
        else change({ editor: { status, phase, value: username, issue: null } })
        break
      }
      case 'set-nickname':
        // Builds the editor anew, so this also opens it when it was closed. The cut is at 20
        // UTF-16 units, of which many emoji take two.
        change({ editor: { status: 'nickname', phase, value: command.value.slice(0, 20) } })
        break
      case 'set-username': {
        const value = command.value.slice(0, 20)
        // An empty text raises no issue: abcd is too short, abcde and the empty text are not. Each
        // new text also clears an earlier taken.
        const issue = value && value.length < 5 ? 'too-short' : null
        change({ editor: { status: 'username', phase, value, issue } })
        break
      }
      case 'set-avatar': {
        const selection = chosenPicture(command.avatar)
        // The default choice leaves the editor untouched, since it has no picture to show as a
        // selection.
        if (selection.kind !== 'default') change({ editor: { status: 'avatar', phase, selection } })
        break
      }
      case 'submit-editor':
        submit(requestId)
        break
      case 'cancel-editor':
      case 'leave-editor':
        change({ editor: closed })
        break
      case 'copy':
        change({ notice: { kind: 'did-copied', requestId } })
        break
      case 'begin-share-card':
        change({ share: { status: 'choosing' } })
        break
      case 'submit-share-card':
        change({ share: closed, notice: { kind: 'card-shared', requestId } })
        break
      case 'close-share-card':
        change({ share: closed })
    }
  }

  // The query's methods are spread in, and they go on sharing one snapshot and one set of
  // listeners. Its publish calls emit through this, which works here because emit is spread along
  // with it.
  const handle: MyProfileHandle = {
    session,
    ...query,
    avatars: fakePictures,
    targets: async () => ({
      ok: true,
      value: {
        items: [{ id: '1', name: '韩梅梅', kind: 'direct', selectable: true }],
        nextCursor: null,
      },
    }),
    saveCardQr: async () => ({ ok: true, value: { kind: 'saved' } }),
    // Recording comes before the refusal, and a refusal leaves the snapshot alone. Otherwise the
    // new state is published before the answer resolves.
    async execute({ command, requestId }) {
      commands.push(command)
      const code = refused.get(command.action)
      if (code) return { ok: false, error: { code } }
      run(command, requestId)
      return { ok: true, value: { outcome: 'accepted', requestId } }
    },
    close() {},
  }
  const client: ProfilesClient = {
    capability: available,
    // Each call hands out the same handle, so its users share one state.
    mine: async () => ({ ok: true, value: handle }),
  }
  return { client, query, change, commands, refused }
}
