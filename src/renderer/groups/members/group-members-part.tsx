/*
 * Puts a group's member screens over the workspace: the roster, the adding of contacts, and the
 * menu for an author in a privacy group. The part remembers the scope of the group chat that is
 * open, and one `opened` store says which screen is there for it. `open` and `manageAuthor` fill
 * that store, `WorkspaceGroupMembers` draws from it, and each screen makes its own control.
 * Closing the screen or its chat, or leaving the conversations tab, empties the store again.
 */
import { useMemo } from 'react'
import type { ChatScope } from '../../../bridge/chat/index.ts'
import type { RosterRow } from '../../../bridge/groups/index.ts'
import type { MenuAnchor } from '../../product-ui/index.ts'
import { createStore, type Store, useController, useStore } from '../../state/index.ts'
import type { CreateWorkspacePart, OpenWorkspace } from '../../workspace/index.ts'
import { createAdditions } from './additions.ts'
import { WorkspaceAddGroupMembers } from './additions-dialog.tsx'
import { membersText } from './members-text.ts'
import { GroupRemoveMenu, RemoveMemberDialog } from './remove-member.tsx'
import { createRoster, type Roster } from './roster.ts'
import { GroupRosterDialog } from './roster-dialog.tsx'

type Entry =
  | { readonly kind: 'roster' | 'add' }
  /** Of a privacy group's author, whose picture is there. */
  | { readonly kind: 'author'; readonly senderKey: string; readonly anchor: MenuAnchor }

interface Opened {
  /** A dialog is, which is more than an author's menu. */
  readonly isOpen: boolean
  readonly scope?: ChatScope
  readonly entry?: Entry
}

interface ScreenProps {
  workspace: OpenWorkspace
  scope: ChatScope
  onClose: () => void
}

/**
 * Shared by the roster and the additions. `onClose` goes to the control as well, because it can
 * end the screen by itself, for instance once the contacts have been added.
 */
const portsOf = ({ workspace, scope, onClose }: ScreenProps) => ({
  open: workspace.bridge.desktopGroupManagement.members,
  scope,
  onClose,
  onError: workspace.onError,
})

function RosterScreen(props: ScreenProps) {
  const { workspace, scope, onClose } = props
  const control = useController(() => createRoster(portsOf(props)))

  // The user's own row leads to the settings. For others each part is asked, and those without
  // `openMember` are skipped.
  function openMember({ self, key: memberKey }: RosterRow, trigger: Element): void {
    if (self) {
      workspace.openSettings()
      return
    }
    const { conversationId } = scope
    for (const part of workspace.parts) {
      part.openMember?.({ kind: 'group-member', conversationId, memberKey }, trigger)
    }
  }
  return (
    control && (
      <GroupRosterDialog
        control={control}
        locale={workspace.locale}
        returnFocus="[data-group-info-row=members]"
        onMember={openMember}
        onClose={onClose}
      />
    )
  )
}

function AddScreen(props: ScreenProps) {
  const { workspace, onClose } = props
  const control = useController(() => createAdditions(portsOf(props)))
  return (
    control && (
      <WorkspaceAddGroupMembers control={control} locale={workspace.locale} onClose={onClose} />
    )
  )
}

interface AuthorScreenProps extends ScreenProps {
  senderKey: string
  anchor: MenuAnchor
}

function AuthorScreen(props: AuthorScreenProps) {
  const { senderKey } = props
  const control = useController(() => createRoster({ ...portsOf(props), senderKey }))
  return control && <AuthorMenu {...props} control={control} />
}

function AuthorMenu({
  workspace: { locale },
  control,
  anchor,
  onClose,
}: AuthorScreenProps & { control: Roster }) {
  const { data } = useStore(control.members)
  const { isAuthorChosen } = useStore(control.view)
  const labels = useMemo(() => membersText(locale), [locale])
  if (!data) return null
  // A removal that is already under way goes to the question at once, without the menu.
  if (isAuthorChosen || data.removal.status !== 'closed') {
    return <RemoveMemberDialog control={control} locale={locale} labels={labels} />
  }
  // The menu may close because removal was chosen. The entry must then stay, since the question
  // takes the menu's place in it.
  return (
    <GroupRemoveMenu
      privacy
      anchor={anchor}
      locale={locale}
      labels={labels}
      onRemove={control.askToRemoveAuthor}
      onClose={() => control.view.get().isAuthorChosen || onClose()}
    />
  )
}

interface WorkspaceGroupMembersProps {
  workspace: OpenWorkspace
  opened: Store<Opened>
  onClose: () => void
}

function WorkspaceGroupMembers({ workspace, opened, onClose }: WorkspaceGroupMembersProps) {
  const { scope, entry } = useStore(opened)
  if (!scope || !entry) return null
  // Going from `c1 roster` to `c1 add`, or to another group, gives a new key, so React drops the
  // old screen with its state and mounts a fresh one.
  const key = `${scope.conversationId} ${entry.kind}`
  const props = { workspace, scope, onClose }
  if (entry.kind === 'author') return <AuthorScreen key={key} {...props} {...entry} />
  return entry.kind === 'add' ? (
    <AddScreen key={key} {...props} />
  ) : (
    <RosterScreen key={key} {...props} />
  )
}

/** The members of the group whose chat is open. */
export const groupMembersPart: CreateWorkspacePart = (workspace) => {
  const opened = createStore<Opened>({ isOpen: false })
  const close = () => opened.update({ isOpen: false, scope: undefined, entry: undefined })
  let current: ChatScope | undefined

  function open(entry: Entry): void {
    // Without a group chat there is no scope, and nothing opens. An author's menu leaves `isOpen`
    // false, though its entry is set.
    if (current) opened.update({ isOpen: entry.kind !== 'author', scope: current, entry })
  }

  const unfollow = workspace.view.subscribe(() => {
    if (opened.get().scope && workspace.view.get().tab !== 'conversations') close()
  })

  return {
    groupMembers: { view: opened, open: (kind) => open({ kind }) },

    manageAuthor(senderKey, trigger) {
      // Measured once, at the press: the anchor holds plain numbers and no element.
      const { left, top, right, bottom } = trigger.getBoundingClientRect()
      open({ kind: 'author', senderKey, anchor: { kind: 'rect', left, top, right, bottom } })
    },

    overlays: {
      'group-members': () => (
        <WorkspaceGroupMembers workspace={workspace} opened={opened} onClose={close} />
      ),
    },

    chat({ place: { conversation, session } }) {
      // A direct chat sets no scope, so it brings no member screens.
      if (conversation.kind === 'direct') return {}
      const scope = { session, conversationId: conversation.id }
      current = scope
      return {
        close() {
          // Compared by identity: if the next chat has set its scope before this one closes, that
          // scope and its screen stay. Without this, a late close would leave the new chat with
          // nothing to open.
          if (current !== scope) return
          current = undefined
          close()
        },
      }
    },
    close: unfollow,
  }
}
