import { shellAsset } from '@quorl/ui-shared/assets'
import { useSyncExternalStore } from 'react'
import { Picture } from '../product-ui/index.ts'
import { t, wordsOf } from './chat-text.ts'
import type { BubbleProps } from './open-chat.ts'
import './message-check.css'

const LABEL_LENGTH = 80

/** Marks a message. The box is the whole row, behind all that is in it. */
export function MessageCheck({ chat: { selection }, message }: BubbleProps) {
  const { id, body, actions } = message
  const { selected } = selection
  const isChecked = useSyncExternalStore(selected.subscribe, () => selected.get().ids.has(id))
  const content = wordsOf(body).slice(0, LABEL_LENGTH)
  return (
    <span className="message-check">
      <input
        type="checkbox"
        aria-label={`${t('选择消息')} · ${content}`}
        checked={isChecked}
        disabled={!actions.includes('select')}
        onChange={() => void selection.toggle(id)}
      />
      <Picture
        {...shellAsset(isChecked ? 'messageSelectionChecked' : 'messageSelectionUnchecked')}
      />
    </span>
  )
}
