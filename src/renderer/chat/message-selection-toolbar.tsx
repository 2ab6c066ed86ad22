/*
 * Offers deletion and forwarding, both disabled while nothing is marked. Deletion only asks for
 * confirmation and sends no ids, while forwarding passes on the marked ones. The toolbar also
 * guides the focus, to a ticked box when it appears and to the viewport when it goes.
 */
import { type ShellAssetName, shellAsset } from '@quorl/ui-shared/assets'
import { useEffect } from 'react'
import { Picture } from '../product-ui/index.ts'
import { useStore } from '../state/index.ts'
import { t } from './chat-text.ts'
import type { OpenChat } from './open-chat.ts'
import './message-selection-toolbar.css'

const focus = (selector: string) =>
  document.querySelector<HTMLElement>(selector)?.focus({ preventScroll: true })

/** Where the keyboard goes on after its control has gone. */
function catchFocus(): void {
  // Focus falls to the body when its element is removed. Anywhere else it was placed on purpose
  // and stays.
  if (document.activeElement === document.body) focus('.desktop-messages-viewport')
}

/** What can be done with the marked messages, in the composer's place. */
export function MessageSelectionToolbar({ chat }: { chat: OpenChat }) {
  const { thread, selection } = chat
  const { ids } = useStore(selection.selected)

  // React runs this cleanup after the toolbar has left the document, so catchFocus can see that
  // the focus was lost.
  useEffect(() => {
    focus('.message-check input:checked')
    return catchFocus
  }, [])

  const button = (label: string, icon: ShellAssetName, onClick: () => unknown, danger = false) => (
    <button type="button" disabled={ids.size === 0} data-danger={danger} onClick={onClick}>
      <Picture {...shellAsset(icon)} />
      {label}
    </button>
  )

  return (
    <div className="selection-toolbar">
      {button(
        t('删除'),
        'messageSelectionDelete',
        () => thread.execute({ action: 'request-delete' }),
        true,
      )}
      {button(t('转发'), 'messageSelectionForward', () =>
        thread.execute({ action: 'begin-forward', messageIds: [...ids] }),
      )}
    </div>
  )
}
