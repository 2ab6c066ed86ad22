/*
 * Joins the profile of the open chat to the workspace around it. Each chat that isn't a privacy
 * chat gets a profile of its own, which is put into the `current` store; the details panel and the
 * overlay read it from there, since they are drawn outside the chat. A direct chat also gets a
 * header, a pane and a banner bound to that same profile. What the profile learns about the peer
 * decides in turn whether the chat's thread may be written in. Closing the chat ends the profile
 * and takes it out of the store.
 */
import { NotoTypography } from '@quorl/ui-shared/components'
import { DESKTOP_CHAT_TEXT, text } from '@quorl/ui-shared/i18n'
import { type ComponentProps, type ComponentType, type ReactNode, useEffect } from 'react'
import { ChatHeader, type OpenChat } from '../../chat/index.ts'
import { WORKSPACE_LOCALE } from '../../product-ui/index.ts'
import { createStore, latest, type Store, useController, useStore } from '../../state/index.ts'
import {
  type CreateWorkspacePart,
  DetailsPanel,
  type OpenWorkspace,
} from '../../workspace/index.ts'
import { ContactEditorDialogs } from '../contact-editor-dialogs.tsx'
import { contactLabels, isOnline } from '../contacts-text.ts'
import { ChatInfoPanel } from './chat-info-panel.tsx'
import { type ChatProfile, createChatProfile, pageOf } from './chat-profile.ts'
import { ChatProfilePage } from './chat-profile-page.tsx'
import { ChatProfilePopover } from './chat-profile-popover.tsx'
import { createStrangerBanner } from './stranger-banner.ts'
import { StrangerBanner } from './stranger-banner.tsx'

interface InChat {
  workspace: OpenWorkspace
  chat: OpenChat
  profile: ChatProfile
}

/**
 * Creates the profile and ties it to the thread. `unsure` is a promise that exists only while it
 * is still open whether the peer may be written to.
 */
function openChatProfile(workspace: OpenWorkspace, { place, thread }: OpenChat): ChatProfile {
  const { onNotice, onError, select, bridge } = workspace
  /** Whoever is blocked gets nothing, however early it was entered. */
  let unsure: PromiseWithResolvers<boolean> | undefined
  // Forgetting the promise once it is answered makes a further call harmless: `settle(false)` on
  // closing doesn't touch an earlier yes.
  function settle(isAllowed: boolean): void {
    unsure?.resolve(isAllowed)
    unsure = undefined
  }

  const profile = createChatProfile({
    api: bridge.desktopContacts.profile,
    session: place.session,
    conversation: place.conversation,
    // Called only when one of the two flags has changed, so a promise is settled before another
    // takes its place. (true, false) makes a promise while the input stays usable; (true, true)
    // answers it with false and disables the input; (false, false) answers it with true.
    onInputPending(isPending, isRefused) {
      if (isPending && !isRefused) unsure = Promise.withResolvers()
      else settle(!isRefused)
      // Read after settling, so it is undefined as soon as the answer is known, and `canSend`
      // alone counts from then on.
      const isAllowed = unsure?.promise
      thread.writing.update({ disabled: isRefused, canSend: !isRefused, isAllowed })
    },
    onNotice,
    onError,
    onOpened(conversationId, person) {
      select(conversationId, person && { name: person.title, avatarUrl: person.avatarUrl })
    },
    onFocusComposer: thread.requestFocus,
  })
  return {
    ...profile,
    // Replaces the profile's own `close`. A promise still open at this point would otherwise be
    // left without an answer, and whatever waits on it would wait for good.
    close() {
      profile.close()
      settle(false)
    },
  }
}

/**
 * The peer's profile goes before the header of the loaded page, and that before the conversation
 * entry. Before any profile has come, the name is taken from the latter two, and there is no
 * subtitle. `blocked` fills in when a new load has no earlier value to show.
 */
function Header({ chat: { place, thread }, profile }: InChat) {
  const { conversation, onUnavailable } = place
  const { page } = useStore(thread.view)
  const { snapshot, info, blocked } = useStore(profile.view)
  const { name, avatarUrl } = page?.header ?? conversation
  const peer = latest(snapshot.profile) ?? blocked
  return (
    <ChatHeader
      kind="direct"
      name={peer?.title ?? name}
      avatarUrl={peer?.avatarUrl ?? avatarUrl}
      subtitle={peer && contactLabels.presence(peer.presence)}
      online={peer && isOnline(peer.presence)}
      directInfoOpen={info}
      onVoice={onUnavailable}
      onVideo={onUnavailable}
      onInfo={profile.toggleDirectInfo}
      onOpenPeerAvatar={profile.openPeerAvatar}
    />
  )
}

/** The chat, or the page that stands in its place. */
function Pane({ chat: { place }, profile, children }: InChat & { children: ReactNode }) {
  // The chat stays rendered beneath the page, so React keeps its state for the way back. `inert`
  // takes it out of reach of focus and clicks meanwhile, and is lifted once there is no load to
  // show.
  const load = pageOf(useStore(profile.view))
  return (
    <>
      <div className="chat-below-profile" inert={load !== undefined}>
        {children}
      </div>
      {load && (
        <NotoTypography>
          <ChatProfilePage
            load={load}
            defaultAvatarUrl={place.conversation.avatarUrl}
            onClose={profile.closeProfilePage}
            onCommand={profile.execute}
            onUnavailable={place.onUnavailable}
            onAction={(action) => {
              if (action === 'block') return
              profile.execute({
                action: action === 'remove' ? 'request-remove' : 'begin-edit-remark',
              })
            }}
          />
        </NotoTypography>
      )}
    </>
  )
}

/** It is followed only where it can be seen. */
function Banner({ workspace, chat, profile }: InChat) {
  const { visible } = useStore(chat.thread.view)
  return visible && <WorkspaceStrangerBanner workspace={workspace} chat={chat} profile={profile} />
}

/**
 * Creates the banner's control and tells it whether the window is in front. The control may be
 * absent on a render, which is why each use of it checks first.
 */
function WorkspaceStrangerBanner({ workspace, chat: { place, thread }, profile }: InChat) {
  const control = useController(() =>
    createStrangerBanner({
      api: workspace.bridge.desktopContacts.banner,
      session: place.session,
      conversationId: place.conversation.id,
      onError: place.onError,
    }),
  )
  const { window } = useStore(workspace.view)
  // All three must hold: a focused window that is minimized doesn't count, nor does one whose
  // state isn't known yet. The control takes the change from false to true as the user's return
  // and may then load again.
  const isInForeground = Boolean(window?.focused && window.visible && !window.minimized)
  useEffect(() => control?.setForeground(isInForeground), [control, isInForeground])
  function dismiss(): void {
    thread.requestFocus() // the button that has it is about to go
    control?.dismiss()
  }
  return (
    control && (
      <FollowedBanner control={control} onOpen={profile.openProfilePage} onDismiss={dismiss} />
    )
  )
}

interface FollowedBannerProps
  extends Pick<ComponentProps<typeof StrangerBanner>, 'onOpen' | 'onDismiss'> {
  control: ReturnType<typeof createStrangerBanner>
}

/**
 * A component of its own because hooks can't be called conditionally: `useStore` needs a control,
 * and the parent may not have one yet.
 */
function FollowedBanner({ control, ...actions }: FollowedBannerProps) {
  const { data } = useStore(control.view)
  return data && <StrangerBanner banner={data} {...actions} />
}

interface InWorkspace {
  workspace: OpenWorkspace
  profile: ChatProfile
}

/**
 * The panel is for the peer of a direct chat; people pressed in a group get a card instead. It is
 * keyed by DID, so another person starts with fresh state.
 */
function Details({ workspace, profile }: InWorkspace) {
  const { isDirect, info, blocked, snapshot } = useStore(profile.view)
  const peer = latest(snapshot.profile)
  if (!isDirect || !info || blocked || !peer) return null
  // The second argument sets `manageContact` before the command runs, so the dialog opens for more
  // than the remark.
  const manage = () => profile.execute({ action: 'begin-edit-remark' }, true)
  return (
    <DetailsPanel
      open
      variant="chat-info"
      title={DESKTOP_CHAT_TEXT[WORKSPACE_LOCALE].info}
      closeLabel={contactLabels.close}
      headerAction={
        peer.entries.editRemark.state === 'available'
          ? { label: text(WORKSPACE_LOCALE, '编辑'), onPress: manage }
          : undefined
      }
      onClose={profile.closeInfo}
    >
      <ChatInfoPanel
        key={peer.did}
        profile={peer}
        onCommand={profile.execute}
        onUnavailable={workspace.onUnavailable}
      />
    </DetailsPanel>
  )
}

/**
 * Draws the card and the editor dialogs. The dialogs don't depend on the card, because editing can
 * also begin from the details panel or from the page in the chat's place.
 */
function Overlay({ workspace, profile }: InWorkspace) {
  const view = useStore(profile.view)
  const { isDirect, card, blocked, snapshot, manageContact } = view
  const person = latest(snapshot.profile)
  if (!person || blocked) return null
  return (
    <>
      {card && (
        <ChatProfilePopover
          key={person.did}
          profile={person}
          origin={isDirect ? 'conversation' : 'message-author'}
          trigger={card.trigger}
          editorOpen={snapshot.editor.status !== 'closed'}
          onCommand={profile.execute}
          onUnavailable={workspace.onUnavailable}
          onClose={profile.closeCard}
        />
      )}
      <NotoTypography>
        <ContactEditorDialogs
          view={view}
          manageContact={manageContact}
          variant="chat-info"
          toasts={profile.toasts}
          onCommand={profile.execute}
        />
      </NotoTypography>
    </>
  )
}

/** Whom the open chat is with, if it is with somebody. */
type Current = Store<{ readonly profile?: ChatProfile }>

interface OfCurrentProps {
  workspace: OpenWorkspace
  current: Current
  show: ComponentType<InWorkspace>
}

/**
 * Draws nothing while no chat has a profile. The prop is renamed with a capital because JSX would
 * take a lowercase name for an HTML element.
 */
function OfCurrent({ workspace, current, show: Place }: OfCurrentProps) {
  const { profile } = useStore(current)
  return profile && <Place workspace={workspace} profile={profile} />
}

/** The people of the open chat. */
export const chatProfilePart: CreateWorkspacePart = (workspace) => {
  const current = createStore<{ readonly profile?: ChatProfile }>({})

  const place = { workspace, current }

  return {
    details: ({ children }) => (
      <>
        {children}
        <OfCurrent {...place} show={Details} />
      </>
    ),
    overlays: { 'chat-profile': () => <OfCurrent {...place} show={Overlay} /> },
    // A press in a direct chat gets this far but opens nothing, as the profile accepts members
    // only in groups.
    openMember: (member, trigger) => current.get().profile?.openMember(member, trigger),

    chat(chat) {
      const { kind } = chat.place.conversation
      if (kind === 'privacy') return {}
      const profile = openChatProfile(workspace, chat)
      const { view } = chat.thread

      // The profile is held only while the thread is visible and the conversations tab is chosen;
      // a visible thread under another tab gives false. Running it once by hand counts the state
      // at opening, and `setShown` ignores a value it already has.
      function followTab(): void {
        profile.setShown(view.get().visible && workspace.view.get().tab === 'conversations')
      }
      const unfollow = view.subscribe(followTab)
      followTab()
      current.update({ profile })

      const inChat = { workspace, chat, profile }
      return {
        ...(kind === 'direct' && {
          pane: ({ children }: { children: ReactNode }) => <Pane {...inChat}>{children}</Pane>,
          header: () => <Header {...inChat} />,
          banner: () => <Banner {...inChat} />,
        }),
        // Unfollowing comes first, since a late `setShown(true)` would open the profile again
        // after it was closed.
        close() {
          unfollow()
          profile.close()
          // Another chat may have put its own profile here before this one closes, and that one
          // must stay.
          if (current.get().profile === profile) current.update({ profile: undefined })
        },
      }
    },
  }
}
