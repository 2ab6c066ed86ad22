import { useStore } from '../state/index.ts'
import { t } from './chat-text.ts'
import type { OpenChat } from './open-chat.ts'
import './chat-header.css'

/** In place of whom the chat is with, while messages are being marked. */
export function SelectionHeader({ chat: { selection } }: { chat: OpenChat }) {
  const { ids } = useStore(selection.selected)
  return (
    <header className="chat-header selection-header">
      <h1 role="status">{ids.size > 0 ? t('已选 {count}', { count: ids.size }) : t('选择消息')}</h1>
      <button type="button" onClick={selection.cancel}>
        {t('取消')}
      </button>
    </header>
  )
}
