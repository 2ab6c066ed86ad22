/*
 * Steps through the dialog's items by asking the chat thread to preview one asset after the other,
 * while the chat's own viewer draws them. A small store keeps the position, whether its preview
 * was refused, and whether the gallery is closing. Creating a gallery already starts the first
 * preview. The viewer's commands pass through the gallery's execute, which answers stepping,
 * closing and failed retries itself and leaves the others to the thread.
 */
import type { ReactNode } from 'react'
import type { ViewerState } from '../../../../bridge/chat/index.ts'
import type { GroupMediaItem } from '../../../../bridge/groups/index.ts'
import type { OpenChat } from '../../../chat/index.ts'
import { ChatViewer, type OnCommand } from '../../../media/index.ts'
import { createStore, type Store, useStore } from '../../../state/index.ts'
import type { OpenWorkspace } from '../../../workspace/index.ts'

interface GalleryPorts {
  readonly thread: Pick<OpenChat['thread'], 'execute' | 'view'>
  /** In the order of the dialog, which is not the chat's. */
  readonly items: readonly GroupMediaItem[]
  readonly first: GroupMediaItem
  onClose(): void
}

type GroupMediaGallery = ReturnType<typeof createGroupMediaGallery>

/** Leads through the pictures and films of the dialog. The chat's own viewer shows each. */
export function createGroupMediaGallery({ thread, items, first, onClose }: GalleryPorts) {
  // The first item must be the very object from items, since indexOf compares by identity. An
  // equal copy would give -1, where there is no item to show.
  const view = createStore({ index: items.indexOf(first), hasFailed: false, isClosing: false })

  async function show(index: number): Promise<void> {
    view.update({ index, hasFailed: false })
    const command = { action: 'preview', assetId: items[index].assetId } as const
    const isTaken = await thread.execute(command, {
      refused(code) {
        console.warn('[group-media] preview_failed', { code })
        return true
      },
    })
    // The answer may come late. If the user has stepped from 4 to 5 meanwhile, a refusal for 4 no
    // longer matches the index and must not mark 5 as failed.
    if (!isTaken && view.get().index === index) view.update({ hasFailed: true })
  }

  /** Else the chat would show the picture by itself for a moment. */
  function untilHidden(): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>()
    // Subscribing comes before the first check, so no change falls in between, and a viewer that
    // is already closed settles the promise at once. A missing page does not count as closed.
    const release = thread.view.subscribe(check)
    function check(): void {
      if (thread.view.get().page?.viewer.status === 'closed') resolve()
    }
    check()
    return promise.finally(release)
  }

  async function close(): Promise<void> {
    // Closing waits for the thread, so a second request can arrive in the meantime. The flag lets
    // just the first one through, and onClose is called once.
    if (view.get().isClosing) return
    view.update({ isClosing: true })
    if (await thread.execute({ action: 'close-viewer' })) await untilHidden()
    onClose()
  }

  // A true result tells the caller that the command was taken. The gallery's own branches don't
  // wait for their work, so a failed preview shows up in the store and not in this result.
  const execute: OnCommand = async (command) => {
    const { index, hasFailed } = view.get()
    if (command.action === 'close-viewer') void close()
    else if (command.action === 'step-media') {
      const next = command.direction === 'next' ? index + 1 : index - 1
      // This stops at both ends without wrapping round: with three items, neither -1 nor 3 is an
      // index in the array, and the command ends without effect.
      if (next in items) void show(next)
    } else if (command.action === 'retry-preview' && hasFailed) void show(index)
    else return thread.execute(command)
    return true
  }

  void show(view.get().index)
  return { view, items, execute, close }
}

/** What is open of the media dialog. */
export interface GroupMediaState {
  readonly isOpen: boolean
  readonly gallery?: GroupMediaGallery
}

interface InBoth {
  workspace: OpenWorkspace
  chat: OpenChat
}

interface GroupMediaViewerProps extends InBoth {
  state: Store<GroupMediaState>
  /** What the chat shows by itself. */
  children: ReactNode
}

export function GroupMediaGalleryViewer({ state, children, ...rest }: GroupMediaViewerProps) {
  const { gallery } = useStore(state)
  return gallery ? <Gallery gallery={gallery} {...rest} /> : children
}

/** Until the chat shows the picture that is wanted, it is on its way. */
function Gallery({ workspace, chat, gallery }: InBoth & { gallery: GroupMediaGallery }) {
  const { items, execute } = gallery
  const { index, hasFailed, isClosing } = useStore(gallery.view)
  const { page } = useStore(chat.thread.view)
  if (isClosing) return null
  const { assetId } = items[index]

  // Right after a step the chat may still hold the previous asset. Comparing the asset ids keeps
  // that picture from appearing under the new position; it counts as loading instead. A refusal
  // comes first, because the thread's viewer may say nothing about it.
  function shown(): Exclude<ViewerState, { status: 'closed' }> {
    if (hasFailed) return { assetId, status: 'failed', error: { code: 'ERR_PREVIEW_FAILED' } }
    const viewer = page?.viewer
    const isThere = viewer && viewer.status !== 'closed' && viewer.assetId === assetId
    return isThere ? viewer : { assetId, status: 'loading' }
  }
  const navigation = { index, count: items.length }
  return (
    <ChatViewer
      chat={chat}
      workspace={workspace}
      viewer={{ ...shown(), navigation }}
      execute={execute}
    />
  )
}
