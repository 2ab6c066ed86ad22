/*
 * Ties the group panel and its dialogs to the chat that is open. For a chat that isn't direct, the
 * part creates the group's details and puts them into one store, current, from which the panel and
 * the overlays take what they show. The details hold the state they share, such as the open info,
 * the join requests and a pending exit, so an action in the panel makes an overlay appear without
 * the two knowing each other. Closing the chat closes the details and then clears the store,
 * unless another chat has taken it over.
 */
import type { ComponentType } from 'react'
import type { GroupInfoProfile } from '../../../bridge/groups/index.ts'
import type { OpenChat } from '../../chat/index.ts'
import { createStore, latest, useStore } from '../../state/index.ts'
import {
  type CreateWorkspacePart,
  DetailsPanel,
  type OpenWorkspace,
} from '../../workspace/index.ts'
import { GroupJoinRequestsDialog, WorkspaceGroupExit } from '../members/index.ts'
import { AnnouncementBanner } from './announcement-banner.tsx'
import { GroupAnnouncementDialog } from './group-announcement-dialog.tsx'
import { createGroupDetails, type GroupDetails } from './group-details.ts'
import { WorkspaceGroupEditor } from './group-edit-dialog.tsx'
import { type GroupInfo, groupEntryAvailable } from './group-info.ts'
import { type GroupInfoActions, GroupInfoPanel } from './group-info-panel.tsx'
import { GroupTextEditor } from './group-text-editor-dialog.tsx'

/**
 * What the panel and the overlays are given. The workspace stays the same, while chat and group
 * change with the open chat.
 */
interface OfGroup {
  workspace: OpenWorkspace
  chat: OpenChat
  group: GroupDetails
}

/** What leads from the panel elsewhere, as far as it is possible now and somebody sees to it. */
function waysFrom(
  { workspace: { parts }, group }: OfGroup,
  { role, entries }: GroupInfoProfile,
): Partial<GroupInfoActions> {
  // Both stores are read here without subscribing. That works because OpenPanel, which calls this
  // while rendering, subscribes to both and so renders again when they change.
  const { notes, view, askToExit } = group
  // Unknown notes count as not writable, so the description and the announcement can't be opened
  // before the notes are there or while one is being edited.
  const canWrite = notes.view.get().data?.editor.status === 'closed'
  const isInside = role !== 'former-member'
  const exit = role === 'owner' ? 'dissolve' : 'leave'
  const can = (entry: keyof typeof entries) => groupEntryAvailable(entries[entry])
  // Features of other parts are looked up by name, and the first part that has one provides it. If
  // there is none, the result is undefined and the row stays disabled.
  const placeOf = <Name extends 'groupMembers' | 'groupInvite' | 'openGroupMedia'>(name: Name) =>
    parts.find((part) => part[name])?.[name]

  // For a former member the spread adds nothing, which leaves media as the one way on.
  return {
    onMedia: can('media') ? placeOf('openGroupMedia') : undefined,
    ...(isInside && {
      onMembers: placeOf('groupMembers')?.open,
      onInvite: can('invite') ? placeOf('groupInvite')?.open : undefined,
      onEditDescription: canWrite ? () => notes.edit('description') : undefined,
      onViewAnnouncement: canWrite ? () => void notes.read('panel') : undefined,
      onJoinRequests: view.get().requests?.openDialog,
      onExit: can(exit) ? () => askToExit(exit) : undefined,
    }),
  }
}

/**
 * Stands in for a part that isn't there, so that useStore is called the same number of times on
 * each render. Being a single shared store, it doesn't cause a new subscription each time.
 */
const NOT_OPEN = createStore({ isOpen: false })

/** What the panel leads to stands alone. */
function useOtherScreen({ parts }: OpenWorkspace): boolean {
  const placeOf = (name: 'groupMembers' | 'groupInvite') =>
    parts.find((part) => part[name])?.[name]?.view ?? NOT_OPEN
  const members = useStore(placeOf('groupMembers'))
  const invite = useStore(placeOf('groupInvite'))
  return members.isOpen || invite.isOpen
}

function Details(props: OfGroup) {
  const { info } = useStore(props.group.view)
  return info && <OpenPanel {...props} info={info} />
}

/**
 * The panel steps aside through the open flag while the user is leaving the group, deciding on
 * requests or on another screen. The info stays in the store meanwhile, so the panel can return
 * with its data as soon as the flag allows it.
 */
function OpenPanel({ info, ...place }: OfGroup & { info: GroupInfo }) {
  const { workspace, chat, group } = place
  const { labels, notes, closePanel } = group
  const { conversation } = chat.place
  const { data } = useStore(info.view)
  const { exit, isDeciding, requestCount } = useStore(group.view)
  const isElsewhere = useOtherScreen(workspace)
  const { data: texts } = useStore(notes.view)
  const profile = data && latest(data.profile)
  // Here the latest value is not enough: editing is offered when the profile itself is ready, not
  // while it is being loaded again.
  const canEdit = data?.profile.status === 'ready' && profile?.entries.edit.state === 'available'
  const isNoteKnown = texts && texts.role !== 'former-member'
  // An empty description becomes the label for an unset one. If the notes are unknown, or the user
  // is no longer a member, this is undefined and the profile's description is used instead.
  const note = isNoteKnown ? texts.description.value || labels.descriptionUnset : undefined

  return (
    <DetailsPanel
      open={!exit && !isDeciding && !isElsewhere}
      variant="group-info"
      title={labels.title}
      closeLabel={labels.close}
      locale={workspace.locale}
      headerAction={
        canEdit
          ? { label: labels.edit, onPress: () => void info.send({ action: 'begin-edit' }) }
          : undefined
      }
      onClose={closePanel}
    >
      <GroupInfoPanel
        profile={data?.profile ?? { status: 'loading' }}
        identity={{
          kind: conversation.kind === 'privacy' ? 'privacy' : 'group',
          name: conversation.name,
          avatarUrl: conversation.avatarUrl,
        }}
        groupId={conversation.groupId}
        description={note ?? profile?.description}
        pendingJoinRequests={requestCount}
        labels={labels}
        {...(profile && waysFrom(place, profile))}
        onRefresh={() => void info.send({ action: 'refresh' })}
        onMutedChange={(value) => void info.send({ action: 'set-muted', value })}
        onFocusComposer={() => {
          closePanel()
          chat.thread.requestFocus()
        }}
      />
    </DetailsPanel>
  )
}

function Editor({ workspace, chat, group }: OfGroup) {
  // The editor works on the open panel's info, so closing the panel takes the editor away too.
  const { info } = useStore(group.view)
  const { scope, labels } = group
  return (
    info && (
      <WorkspaceGroupEditor
        info={info}
        scope={scope}
        members={workspace.bridge.desktopGroupManagement.members}
        groupId={chat.place.conversation.groupId}
        labels={labels}
        locale={workspace.locale}
      />
    )
  )
}

const Texts = ({ workspace: { locale }, group: { notes, labels } }: OfGroup) => (
  <GroupTextEditor notes={notes} labels={labels} locale={locale} />
)

/** It makes room for the editor in which the owner writes another one. */
function Announcement({ workspace: { locale }, group: { notes } }: OfGroup) {
  // While the notes' editor is open, or before the notes have loaded, the announcement dialog
  // isn't mounted.
  const { data } = useStore(notes.view)
  return (
    data?.editor.status === 'closed' && <GroupAnnouncementDialog notes={notes} locale={locale} />
  )
}

function Requests({ workspace: { locale }, group }: OfGroup) {
  // Requests exist only while the panel is open and the profile allows them, so the dialog goes
  // when either ends.
  const { requests } = useStore(group.view)
  return (
    requests && (
      <GroupJoinRequestsDialog
        control={requests}
        locale={locale}
        returnFocus="[data-group-info-row=join-requests]"
      />
    )
  )
}

function Exit({ workspace, group }: OfGroup) {
  // This depends on the pending exit alone, not on the panel's info, so the question outlasts a
  // panel that closes meanwhile.
  const { exit } = useStore(group.view)
  return (
    exit && (
      <WorkspaceGroupExit
        kind={exit}
        open={workspace.bridge.desktopGroupManagement.members}
        scope={group.scope}
        locale={workspace.locale}
        returnFocus="[data-group-info-row=exit]"
        onError={workspace.onError}
        onCancel={group.cancelExit}
        onExited={() => {
          // The question and the panel are both put away before the chat is left, so neither
          // remains open in the details of a group the user is no longer in.
          group.cancelExit()
          group.closePanel()
          workspace.leaveChat(group.scope.conversationId)
        }}
      />
    )
  )
}

/** What there is to know of a group beside its chat, and what is written about it. */
export const groupInfoPart: CreateWorkspacePart = (workspace) => {
  const current = createStore<{ readonly open?: Omit<OfGroup, 'workspace'> }>({})
  const panel = createStore({ isOpen: false })
  // Called once for each place when the part is created, not during rendering. A component made
  // anew on each render would be a new type to React, which would unmount the old one and lose its
  // state.
  const ofCurrent = (Place: ComponentType<OfGroup>) => () => {
    const { open } = useStore(current)
    return open && <Place workspace={workspace} {...open} />
  }
  const Panel = ofCurrent(Details)

  return {
    details: ({ children }) => (
      <>
        {children}
        <Panel />
      </>
    ),
    overlays: {
      'group-editor': ofCurrent(Editor),
      'group-text': ofCurrent(Texts),
      'group-announcement': ofCurrent(Announcement),
      'group-requests': ofCurrent(Requests),
      'group-exit': ofCurrent(Exit),
    },
    groupInfo: { view: panel, toggle: () => current.get().open?.group.toggle() },

    chat(chat) {
      const { conversation, session } = chat.place
      // Direct chats contribute nothing and leave current untouched.
      if (conversation.kind === 'direct') return {}
      const group = createGroupDetails(workspace, { session, conversationId: conversation.id })
      const open = { chat, group }
      current.update({ open })

      // The group's view also changes for requests and a pending exit. Comparing first means that
      // the public store changes only when the panel really opens or closes.
      function follow(): void {
        const isOpen = group.view.get().info !== undefined
        if (panel.get().isOpen !== isOpen) panel.update({ isOpen })
      }
      const releases = [
        group.view.subscribe(follow),
        workspace.view.subscribe(() => {
          // Going to another tab closes the panel, and coming back doesn't open it again.
          if (workspace.view.get().tab !== 'conversations') group.closePanel()
        }),
      ]
      return {
        banner: () => (
          <AnnouncementBanner
            notes={group.notes}
            locale={workspace.locale}
            onClosed={chat.thread.requestFocus}
          />
        ),
        close() {
          // The group has to close before the subscriptions are released. Its last change reaches
          // follow, which sets isOpen to false; released earlier, the store would go on saying
          // that a panel is open.
          group.close()
          for (const release of releases) release()
          // Compared by identity, because the next chat may already have been opened before this
          // one closes. Its entry must then stay.
          if (current.get().open === open) current.update({ open: undefined })
        },
      }
    },
  }
}
