import { restoreDraft } from '@quorl/app-core/domains/conversation'
import { type ChatMessage, type Conversation, rowOf } from '@quorl/app-core/domains/message'
import type {
  ComposerView,
  ForwardView,
  ThreadCommand,
  ThreadHandle,
  ThreadSnapshot,
  ViewerState,
} from '../../../../bridge/chat/index.ts'
import type {
  ComposerMention,
  GroupCommand,
  GroupThreadSnapshot,
} from '../../../../bridge/groups/index.ts'
import type { AccountData, MessageName, MessageNames } from '../../../account/data/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import {
  type ChatThreadOptions,
  type CreateThreadFeature,
  type FeatureCommands,
  type OpenConversation,
  openThread,
  outwardName,
  type ThreadKind,
  type ThreadPorts,
} from '../../chat/index.ts'
import type { ChatFiles } from '../../media/index.ts'
import {
  createDraftMentions,
  everyoneLabel,
  latestUnreadMention,
  projectDraftMentions,
} from '../../mentions/index.ts'
import { type ChatGroup, createAuthors, isSigningKey, nameOf, SOMEBODY } from './authors.ts'
import { createGroupMedia, type GroupMediaFlow, type GroupMediaPorts } from './group-media.ts'
import { createGroupRows, groupMessageVisible } from './group-rows.ts'
import { createMentionLeases } from './mention-leases.ts'
import { openMentions } from './mention-names.ts'
import { createPageIds, type PageIds } from './page-ids.ts'

type GroupCommands = ThreadCommand | GroupCommand
type Kind = ThreadKind<GroupThreadSnapshot, GroupCommands>

export type GroupThread = ReturnType<typeof createGroupChatThread>

/** The group of a conversation that is one. */
function chatGroupOf({ groupId, kind }: Conversation): ChatGroup {
  if (groupId && (kind === 'group' || kind === 'privacy')) return { groupId, kind }
  throw new DesktopSessionError('ERR_FORBIDDEN')
}

function headerOf(
  { groups }: AccountData,
  { groupId, kind }: ChatGroup,
  { conversation, name, avatarUrl }: OpenConversation,
): GroupThreadSnapshot['header'] {
  const facts = groups.facts
  const gone = facts.isMyGroupsReady() ? 'former-member' : 'member'
  return {
    conversationId: conversation.id,
    groupId,
    kind,
    name,
    avatarUrl,
    memberCount: facts.memberCount(groupId),
    role: facts.getMyGroup(groupId)?.role ?? gone,
  }
}

interface Focus {
  readonly focusId: string
  readonly messageId: MessageName
  readonly reason: 'mention' | 'media'
}

/** The message that the user is led to. Whoever was named while nobody looked begins there. */
function createFocus(self: () => string | undefined, { shownAs }: MessageNames) {
  let focus: Focus | undefined
  /** The chat as it was opened, until it is known who the account is there. */
  let opening: Conversation | undefined

  function set(messageId: MessageName, reason: Focus['reason']): void {
    focus = { focusId: crypto.randomUUID(), messageId, reason }
  }

  function capture(conversation: Conversation): void {
    const own = self()
    opening = own ? undefined : conversation
    const rowId = latestUnreadMention(conversation, own)
    if (rowId) set(shownAs(rowId), 'mention')
  }

  return {
    capture,

    current(): Focus | undefined {
      if (opening && self()) capture(opening)
      return focus
    },

    show(messageId: MessageName): void {
      opening = undefined
      set(messageId, 'media')
    },

    clear(focusId: string): void {
      if (focus?.focusId === focusId) focus = undefined
    },
  }
}

/** The pieces of a chat's state that name messages: none may reach an anonymous page as it is. */
type NamingPiece = {
  [K in keyof ThreadSnapshot]-?: ThreadSnapshot[K] extends ThreadSnapshot<MessageName>[K]
    ? never
    : K
}[keyof ThreadSnapshot]

/** What a privacy group's page may know of a chat's state beside its messages. */
function createStateView(
  ids: PageIds,
  { idOf }: MessageNames,
  quote: (name: MessageName, open: Conversation) => ThreadQuote,
) {
  let last: Pick<ThreadSnapshot, 'downloads'> & { shown: ThreadSnapshot['downloads'] } = {
    downloads: {},
    shown: {},
  }

  function composerOf(
    composer: ComposerView<MessageName>,
    conversation: Conversation,
  ): ComposerView {
    if (composer.mode === 'edit') {
      return { ...composer, messageId: ids.message(composer.messageId) }
    }
    if (composer.mode === 'text') return composer
    const { target } = composer
    // The rows know only what is loaded. The thread has looked above that.
    const isAbove = target.available && !rowOf(conversation, idOf(target.messageId))
    return {
      ...composer,
      target: isAbove
        ? { ...target, messageId: ids.message(target.messageId) }
        : quote(target.messageId, conversation),
    }
  }

  function forwardOf(forward: ForwardView<MessageName>): ForwardView {
    if (forward.status === 'closed') return forward
    if (forward.status === 'choosing') {
      return { ...forward, messageIds: forward.messageIds.map(ids.message) }
    }
    const items = forward.items.map((item) => ({ ...item, messageId: ids.message(item.messageId) }))
    return { ...forward, items }
  }

  function downloadsOf(downloads: ThreadSnapshot['downloads']): ThreadSnapshot['downloads'] {
    if (last.downloads === downloads) return last.shown
    const shown = Object.entries(downloads).map(([id, download]) => [ids.asset(id), download])
    last = { downloads, shown: Object.fromEntries(shown) }
    return last.shown
  }

  const viewerOf = (viewer: ViewerState): ViewerState =>
    viewer.status === 'closed' ? viewer : { ...viewer, assetId: ids.asset(viewer.assetId) }

  return (
    { selection, composer, forward, downloads, viewer }: ThreadSnapshot<MessageName>,
    conversation: Conversation,
  ): Pick<ThreadSnapshot, Exclude<NamingPiece, 'messages'> | 'downloads' | 'viewer'> => ({
    selection: { ...selection, ids: selection.ids.map(ids.message) },
    composer: composerOf(composer, conversation),
    forward: forwardOf(forward),
    downloads: downloadsOf(downloads),
    viewer: viewerOf(viewer),
  })
}

type ThreadQuote = Extract<ComposerView, { mode: 'reply' }>['target']

/**
 * An open group. `language` is the page's own, for what stands for all members in a text. Of a privacy
 * group's members the page learns their codes, and neither accounts nor keys.
 */
export function createGroupChatThread(options: ChatThreadOptions, language?: string) {
  const { core, data, scope } = options
  const { bodies, features } = options.parts
  const opened = core.messages.getConversation(scope.conversationId)
  if (!opened) throw new DesktopSessionError('ERR_STALE_SESSION')
  const group = chatGroupOf(opened)
  const { groupId, kind } = group
  const isAnonymous = kind === 'privacy'
  const authors = createAuthors(data, group)
  const ids = createPageIds(isAnonymous)
  const rows = createGroupRows({ data, group, authors, ids })
  const stateOf = createStateView(ids, data.messageNames, rows.quote)
  const focus = createFocus(authors.self, data.messageNames)
  /** There from the moment that the chat is open until it is closed. */
  let chat: ThreadPorts | undefined
  const leases = createMentionLeases(
    () => openMentions({ data, group, authors, everyone: () => everyoneLabel(language) }),
    () => chat?.notify(),
  )

  /** What else is open of this chat. */
  const parts = new Set<GroupMediaFlow>()

  function inChat(): ThreadPorts {
    if (chat) return chat
    throw new DesktopSessionError('ERR_STALE_SESSION')
  }

  const permission = () => data.groups.facts.sendPermission(groupId)

  function focusIn({ conversation }: OpenConversation): GroupThreadSnapshot['focus'] {
    const current = focus.current()
    const row = current && rowOf(conversation, data.messageNames.idOf(current.messageId))
    if (!row || !groupMessageVisible(row, conversation)) return undefined
    return { ...current, messageId: ids.message(data.messageNames.shownAs(row.id)) }
  }

  /** Whom the draft names, by keys that are good now. */
  function mentionsOf({ sessionId }: OpenConversation): readonly ComposerMention[] | undefined {
    const { draft } = data.prefs.getPref(sessionId)
    const { text, mentions = [] } = draft ? restoreDraft(draft) : {}
    const named = text ? projectDraftMentions(text, mentions, leases.names()) : []
    if (named.length === 0) return undefined
    return named.map(({ key, start, end, label }) => ({ key, start, end, label }))
  }

  const threadKind: Kind = {
    accepts: (conversation) => conversation.groupId === groupId && conversation.kind === kind,
    endsWithConversation: true,
    mentions: createDraftMentions(leases.names),
    isShown: groupMessageVisible,
    authorOf: (row) => (row ? nameOf(authors.of(row)) : isAnonymous ? SOMEBODY : '群成员'),
    namesVersion: authors.look,
    translate: ids.translate,

    maySend() {
      const current = permission()
      if (current.allowed) return
      const isMuted = current.reason === 'muted'
      throw new DesktopSessionError(isMuted ? 'ERR_GROUP_MUTED' : 'ERR_FORBIDDEN')
    },

    senderOf(row) {
      const member = authors.memberOf(row)
      return isAnonymous || !member ? nameOf(authors.of(row)) : outwardName(data, member)
    },

    project(snapshot, open) {
      const { messages, composer } = snapshot
      const { conversation } = open
      return {
        ...snapshot,
        ...(isAnonymous && stateOf(snapshot, conversation)),
        header: headerOf(data, group, open),
        sendPermission: permission(),
        focus: focusIn(open),
        messages:
          messages.status === 'ready'
            ? { status: 'ready', value: rows.of(messages.value, conversation) }
            : messages,
        composerMentions: composer.mode === 'edit' ? undefined : mentionsOf(open),
      }
    },
  }

  const groupPart: CreateThreadFeature = (thread) => {
    chat = thread
    focus.capture(thread.readConversation().conversation)
    const releases = [
      data.display.subscribe(authors.lookAgain),
      data.groups.facts.subscribe(authors.lookAgain),
      data.groups.facts.watch(groupId),
    ]
    return {
      // All that can be asked of groups alone, but for their text, which the composer takes.
      commands: {
        'clear-focus': ({ focusId }) => focus.clear(focusId),
        'focus-message': ({ messageId }) => {
          thread.getMessage(messageId)
          focus.show(messageId)
        },
      } satisfies Required<Omit<FeatureCommands, ThreadCommand['action'] | 'set-group-text'>>,
      close() {
        chat = undefined
        for (const release of releases) release()
        leases.close()
        for (const part of parts) part.end()
      },
    }
  }

  const thread: ThreadHandle<GroupThreadSnapshot, GroupCommands> = openThread(
    { ...options, parts: { bodies, features: [...features, groupPart] } },
    threadKind,
  )

  return {
    ...thread,
    leases,

    /** The pictures, files and links of the chat, for as long as it is open. */
    openMedia(files: ChatFiles, emit: GroupMediaPorts['emit']): GroupMediaFlow {
      const nameIn = (row: ChatMessage) => nameOf(authors.of(row))
      const flow = createGroupMedia({ chat: inChat, files, ids, nameOf: nameIn, emit })
      const part: GroupMediaFlow = {
        ...flow,
        close() {
          parts.delete(part)
          flow.close()
        },
      }
      parts.add(part)
      return part
    },

    resolveMessage: ids.messageOf,

    /** Who has written what a row's `senderKey` stands for: "self", or a key. In privacy groups only. */
    resolveSender(senderKey: string): string | undefined {
      const sender = isAnonymous ? ids.senders.idOf(senderKey) : undefined
      return sender === 'self' || (sender && isSigningKey(sender)) ? sender : undefined
    },
  }
}
