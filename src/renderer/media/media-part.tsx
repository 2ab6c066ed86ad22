import { type ComponentProps, useCallback, useState } from 'react'
import type { WindowSnapshot } from '../../bridge/index.ts'
import { MessageNoticeDialog, type OpenChat, type ThreadPage, t } from '../chat/index.ts'
import { DesktopModal } from '../product-ui/index.ts'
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
import './media-part.css'

interface InBoth {
  chat: OpenChat
  workspace: OpenWorkspace
}

/** What the user looks at or listens to, of the chat that is open. */
function Viewer({ chat, workspace }: InBoth) {
  const { page } = useStore(chat.thread.view)
  const { window: native } = useStore(workspace.view)
  const viewer = page?.viewer
  if (!page || !native || !viewer || viewer.status === 'closed') return null
  return (
    <OpenViewer chat={chat} workspace={workspace} page={page} viewer={viewer} native={native} />
  )
}

interface OpenViewerProps
  extends InBoth,
    Pick<ComponentProps<typeof WorkspaceChatViewer>, 'viewer'> {
  page: ThreadPage
  native: WindowSnapshot
}

function OpenViewer({ chat, workspace, page, viewer, native }: OpenViewerProps) {
  const [host, setHost] = useState<HTMLElement | null>(null)
  // Nothing but another dialog shows above one, and can be reached there.
  const [isAboveDialog] = useState(() => document.querySelector('dialog:modal') !== null)
  const [isOpen, setIsOpen] = useState(false)
  const { cover } = workspace
  const coverWith = useCallback(
    (isOpen: boolean) => cover(isOpen ? <div ref={setHost} /> : undefined),
    [cover],
  )
  const { execute } = chat.thread
  const { asset, isVoice = false } = matchViewerAsset(page, viewer.assetId) ?? {}
  return (
    <>
      {isAboveDialog && isOpen && (
        <DesktopModal
          className="viewer-modal"
          insetBackdrop
          aria-label={t('预览')}
          initialFocus=".media-viewer"
          onCancel={() => void execute({ action: 'close-viewer' })}
        >
          <div ref={setHost} />
        </DesktopModal>
      )}
      <WorkspaceChatViewer
        key={isVoice || viewer.status === 'voice' ? 'voice' : 'visual'}
        viewer={viewer}
        asset={asset}
        isVoice={isVoice}
        download={page.downloads[viewer.assetId]}
        windowApi={workspace.bridge.desktopWindow}
        native={native}
        host={host ?? undefined}
        setOverlay={isAboveDialog ? setIsOpen : coverWith}
        execute={execute}
      />
    </>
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
