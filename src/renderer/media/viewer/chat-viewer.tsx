/*
 * Waits until both the thread's page and the window snapshot are there, then looks up the viewer's
 * asset among the messages and passes it on to WorkspaceChatViewer. It also provides the host
 * element for that viewer: one inside the workspace's cover, or one inside a modal if a dialog was
 * already open at the first render. The child asks for it through setOverlay, and the ref callback
 * then brings it back as host.
 */
import { type ComponentProps, useCallback, useState } from 'react'
import type { WindowSnapshot } from '../../../bridge/index.ts'
import { type OpenChat, type ThreadPage, t } from '../../chat/index.ts'
import { DesktopModal } from '../../product-ui/index.ts'
import { useStore } from '../../state/index.ts'
import type { OpenWorkspace } from '../../workspace/index.ts'
import { matchViewerAsset } from './viewer-asset.ts'
import { WorkspaceChatViewer } from './workspace-chat-viewer.tsx'
import './chat-viewer.css'

interface ChatViewerProps
  extends Pick<ComponentProps<typeof WorkspaceChatViewer>, 'viewer' | 'execute'> {
  chat: OpenChat
  workspace: OpenWorkspace
}

/** A file of the chat over the whole window, or a voice, which is only heard. */
export function ChatViewer(props: ChatViewerProps) {
  const { page } = useStore(props.chat.thread.view)
  const { window: native } = useStore(props.workspace.view)
  return page && native && <OpenViewer {...props} page={page} native={native} />
}

interface OpenViewerProps extends ChatViewerProps {
  page: ThreadPage
  native: WindowSnapshot
}

function OpenViewer({ workspace, page, viewer, native, execute }: OpenViewerProps) {
  // Held in state and not in a ref, because the viewer has to render again once the element
  // exists. It returns to null when the element is removed.
  const [host, setHost] = useState<HTMLElement | null>(null)
  // Nothing but another dialog shows above one, and can be reached there.
  const [isAboveDialog] = useState(() => document.querySelector('dialog:modal') !== null)
  const [isOpen, setIsOpen] = useState(false)
  const { cover } = workspace
  const coverWith = useCallback(
    (isOpen: boolean) => cover(isOpen ? <div ref={setHost} /> : undefined),
    [cover],
  )
  // Without a match the asset is undefined and isVoice is false; the viewer's own status can then
  // still pick the voice key below.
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
