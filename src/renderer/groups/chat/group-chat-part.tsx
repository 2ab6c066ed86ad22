import type { ReactNode } from 'react'
import type { GroupMediaItem } from '../../../bridge/groups/index.ts'
import type { OpenChat } from '../../chat/index.ts'
import { ComposerMentions } from '../../mentions/index.ts'
import { createStore, useStore } from '../../state/index.ts'
import type { CreateWorkspacePart } from '../../workspace/index.ts'
import { GroupHeader } from './group-header.tsx'
import { followPermission, readOnlyReason } from './group-writing.ts'
import {
  createGroupMediaGallery,
  GroupMediaGalleryViewer,
  type GroupMediaState,
} from './media/group-media-gallery.tsx'
import { GroupMediaLayer } from './media/group-media-layer.tsx'
import { createMentionNames } from './mention-names.ts'
import { MessageAuthor } from './message-author.tsx'
import { ReadOnlyNotice } from './read-only-notice.tsx'

function Composer({ chat, children }: { chat: OpenChat; children: ReactNode }) {
  const { page } = useStore(chat.thread.view)
  const refusal = readOnlyReason(page?.sendPermission)
  return refusal ? <ReadOnlyNotice refusal={refusal} /> : children
}

/** Whether the account owns the open group. */
function followRole({ view }: OpenChat['thread']) {
  const role = createStore({ isOwner: false })
  const release = view.subscribe(() => {
    const { page } = view.get()
    const isOwner = page !== undefined && 'role' in page.header && page.header.role === 'owner'
    if (role.get().isOwner !== isOwner) role.update({ isOwner })
  })
  return { role, release }
}

/** What the chat of a group has besides: its people, and who may write. */
export const groupChatPart: CreateWorkspacePart = (workspace) => {
  const media = createStore<GroupMediaState>({ isOpen: false })

  function closeMedia(): void {
    void media.get().gallery?.close()
    media.update({ isOpen: false })
  }

  return {
    openGroupMedia: () => media.update({ isOpen: true }),

    chat(chat) {
      const { conversation, session, onError } = chat.place
      if (conversation.kind === 'direct') return {}
      const scope = { session, conversationId: conversation.id }
      const api = workspace.bridge.desktopGroupManagement
      const names = createMentionNames({ api, scope, thread: chat.thread, onError })
      const { role, release } = followRole(chat.thread)
      const leave = followPermission(chat.thread)
      const inGroup = { workspace, names, role }

      function preview(items: readonly GroupMediaItem[], first: GroupMediaItem): void {
        const onClose = () => media.update({ gallery: undefined })
        const gallery = createGroupMediaGallery({ thread: chat.thread, items, first, onClose })
        media.update({ gallery })
      }

      return {
        header: () => <GroupHeader workspace={workspace} chat={chat} />,
        composer: Composer,
        mentionInput: ({ children }) => (
          <ComposerMentions chat={chat} search={names} locale={workspace.locale}>
            {children}
          </ComposerMentions>
        ),
        besideMessage: (message) => <MessageAuthor {...inGroup} {...message} />,
        viewer: ({ children }) => (
          <GroupMediaGalleryViewer workspace={workspace} chat={chat} state={media}>
            {children}
          </GroupMediaGalleryViewer>
        ),
        layers: {
          'group-media': () => (
            <GroupMediaLayer
              workspace={workspace}
              chat={chat}
              state={media}
              onPreview={preview}
              onClose={closeMedia}
            />
          ),
        },
        close() {
          closeMedia()
          media.update({ gallery: undefined })
          release()
          leave()
          names.close()
        },
      }
    },
  }
}
