import { useCallback, useState } from 'react'
import { MessageNoticeDialog, type OpenChat, t } from '../chat/index.ts'
import { useStore } from '../state/index.ts'
import type { CreateWorkspacePart, OpenWorkspace } from '../workspace/index.ts'
import { createAttachments } from './attachments/attachments.ts'
import {
  AttachmentControl,
  AttachmentDialog,
  AttachmentDropZone,
} from './attachments/workspace-attachments.tsx'
import { matchViewerAsset } from './viewer/viewer-asset.ts'
import { WorkspaceChatViewer } from './viewer/workspace-chat-viewer.tsx'

interface InBoth {
  chat: OpenChat
  workspace: OpenWorkspace
}

/** What the user looks at or listens to, of the chat that is open. */
function Viewer({ chat, workspace }: InBoth) {
  const { page } = useStore(chat.thread.view)
  const { window: native } = useStore(workspace.view)
  const [host, setHost] = useState<HTMLElement | null>(null)
  const { cover } = workspace
  const setOverlay = useCallback(
    (isOpen: boolean) => cover(isOpen ? <div ref={setHost} /> : undefined),
    [cover],
  )
  const viewer = page?.viewer
  if (!page || !native || !viewer || viewer.status === 'closed') return null
  const { asset, isVoice = false } = matchViewerAsset(page, viewer.assetId) ?? {}
  return (
    <WorkspaceChatViewer
      key={isVoice || viewer.status === 'voice' ? 'voice' : 'visual'}
      viewer={viewer}
      asset={asset}
      isVoice={isVoice}
      download={page.downloads[viewer.assetId]}
      windowApi={workspace.bridge.desktopWindow}
      native={native}
      host={host ?? undefined}
      setOverlay={setOverlay}
      execute={chat.thread.execute}
    />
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
          <AttachmentDropZone attachments={attachments}>{children}</AttachmentDropZone>
          <AttachmentDialog chat={chat} attachments={attachments} />
        </>
      ),
      attachmentControl: () => <AttachmentControl attachments={attachments} />,
      layers: {
        viewer: ({ chat }) => <Viewer chat={chat} workspace={workspace} />,
        'disk-full': DiskFull,
      },
      close: attachments.close,
    }
  },
})
