/*
 * Ties the media dialog to an open chat. While the state says open, a control is built from the
 * workspace's bridge and the chat's place and thread, and the dialog is drawn with it. Requests to
 * find a message go through the control to the thread, and success comes back as onLocated, which
 * clears the dialog and the group info out of the way.
 */
import type { OpenChat } from '../../../chat/index.ts'
import { type Store, useController, useStore } from '../../../state/index.ts'
import type { OpenWorkspace } from '../../../workspace/index.ts'
import { createGroupMedia, type GroupMedia, type GroupMediaActions } from './group-media.ts'
import { GroupMediaDialog, groupMediaLocateText } from './group-media-dialog.tsx'

interface GroupMediaLayerProps {
  workspace: OpenWorkspace
  chat: OpenChat
  state: Store<{ readonly isOpen: boolean }>
  onPreview: GroupMediaActions['onPreview']
  onClose: () => void
}

/** The dialog with what was shared in the chat, while somebody wants to see it. */
export const GroupMediaLayer = ({ state, ...rest }: GroupMediaLayerProps) =>
  useStore(state).isOpen && <WorkspaceGroupMedia {...rest} />

function WorkspaceGroupMedia(props: Omit<GroupMediaLayerProps, 'state'>) {
  const { workspace, chat, onClose } = props
  const { place, thread } = chat
  const { locale } = workspace

  // The panel offers only a toggle here, so its state is asked first; otherwise a closed panel
  // would be opened.
  function closeInfo(): void {
    const info = workspace.parts.find(({ groupInfo }) => groupInfo)?.groupInfo
    if (info?.view.get().isOpen) info.toggle()
  }

  const control = useController(() =>
    createGroupMedia({
      api: workspace.bridge.desktopGroupManagement,
      scope: { session: place.session, conversationId: place.conversation.id },
      missing: groupMediaLocateText[locale].missing,
      focusMessage: (messageId, onMissing) =>
        thread.execute(
          { action: 'focus-message', messageId, reason: 'media' },
          {
            // Only a message that wasn't found is reported through onMissing and answered with
            // true. Other codes get false.
            refused(code) {
              if (code === 'ERR_MESSAGE_NOT_FOUND') onMissing()
              return code === 'ERR_MESSAGE_NOT_FOUND'
            },
          },
        ),
      onLocated() {
        onClose()
        closeInfo()
      },
      onClose,
      onError: place.onError,
    }),
  )
  // Nothing is drawn as long as useController has no control to give.
  return control && <Dialog control={control} {...props} />
}

function Dialog({
  control,
  workspace,
  chat: { thread },
  onPreview,
  onClose,
}: Omit<GroupMediaLayerProps, 'state'> & { control: GroupMedia }) {
  const { page } = useStore(thread.view)
  // Built anew with each render, so the rows follow the downloads of the thread's current page.
  // Without a page there are simply none.
  const actions = {
    downloads: page?.downloads ?? {},
    onPreview,
    onOpenFile: (assetId: string) =>
      void thread.execute({ action: 'download', assetId, intent: 'open' }),
    onOpenLink: (url: string) => void thread.openLink(url),
  }
  return (
    <GroupMediaDialog
      control={control}
      actions={actions}
      locale={workspace.locale}
      onClose={onClose}
    />
  )
}
