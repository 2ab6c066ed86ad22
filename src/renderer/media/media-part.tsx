import { MessageNoticeDialog, type OpenChat, t } from '../chat/index.ts'
import { wrapped } from '../product-ui/index.ts'
import { useStore } from '../state/index.ts'
import type { CreateWorkspacePart, OpenWorkspace } from '../workspace/index.ts'
import { createAttachments } from './attachments/attachments.ts'
import {
  AttachmentControl,
  AttachmentDialog,
  AttachmentDropZone,
  AttachmentPasteBoundary,
} from './attachments/workspace-attachments.tsx'
import { ChatViewer } from './viewer/chat-viewer.tsx'

/** What the user looks at or listens to, of the chat that is open. */
function Viewer({ chat, workspace }: { chat: OpenChat; workspace: OpenWorkspace }) {
  const { page } = useStore(chat.thread.view)
  const viewer = page?.viewer
  if (!viewer || viewer.status === 'closed') return null
  return (
    <ChatViewer chat={chat} workspace={workspace} viewer={viewer} execute={chat.thread.execute} />
  )
}

function DiskFull({ chat: { thread } }: { chat: OpenChat }) {
  const { page } = useStore(thread.view)
  const full = Object.entries(page?.downloads ?? {}).find(
    ([, download]) => download.status === 'failed' && download.error.code === 'ERR_DISK_FULL',
  )
  if (!full) return null
  const [assetId] = full
  return (
    <MessageNoticeDialog
      testId="file-disk-full-dialog"
      key={assetId}
      title={t('空间不足')}
      message={t('存储空间不足，请清理后重试')}
      confirmLabel={t('确认')}
      onConfirm={() => void thread.execute({ action: 'cancel-download', assetId })}
    />
  )
}

/** Pictures, films, voices and files of chats. */
export const mediaPart: CreateWorkspacePart = (workspace) => ({
  chat(opened) {
    const attachments = createAttachments(opened, workspace.bridge.desktopChatFiles)
    return {
      pane: ({ chat, children }) => (
        <>
          <AttachmentDropZone attachments={attachments}>
            <AttachmentPasteBoundary chat={chat} attachments={attachments}>
              {children}
            </AttachmentPasteBoundary>
          </AttachmentDropZone>
          <AttachmentDialog chat={chat} attachments={attachments} />
        </>
      ),
      attachmentControl: () => <AttachmentControl attachments={attachments} />,
      layers: {
        viewer: ({ chat }) =>
          wrapped(
            <Viewer chat={chat} workspace={workspace} />,
            chat.parts.map(({ viewer }) => viewer),
            { chat },
          ),
        'disk-full': DiskFull,
      },
      close: attachments.close,
    }
  },
})
