import { shellAsset } from '@quorl/ui-shared/assets'
import { REACTION_EMOJIS } from '@quorl/ui-shared/emoji'
import type { TextKey } from '@quorl/ui-shared/i18n'
import { useState } from 'react'
import type { MessageAction } from '../../bridge/chat/index.ts'
import {
  DesktopMenu,
  MenuIcon,
  type MenuIconName,
  MenuTools,
  Picture,
} from '../product-ui/index.ts'
import { chatText, formatEditedNote, t } from './chat-text.ts'
import { MessageEmojiPicker, PickerGlyph } from './message-emoji-picker.tsx'
import { isMessageIntent, MESSAGE_INTENTS, type MessageIntent } from './message-intents.ts'
import type { MessageMenuProps } from './open-chat.ts'

interface MenuEntry {
  readonly id: MessageIntent
  readonly label: TextKey
  readonly icon: MenuIconName
  /** What the message has to allow. Without it, the same as the entry does. */
  readonly needs?: MessageAction
}

const menuIcons: readonly MenuEntry[] = [
  { id: 'reply', label: '回复', icon: 'menuReply' },
  { id: 'copy', label: '复制', icon: 'menuCopy' },
  { id: 'forward', label: '转发', icon: 'menuForward' },
  { id: 'translate', label: '翻译', icon: 'menuTranslate', needs: 'forward' },
  { id: 'edit', label: '编辑', icon: 'menuEdit' },
  { id: 'select', label: '选择', icon: 'menuSelect' },
  { id: 'delete-local', label: '删除', icon: 'menuDelete' },
]

/** What can be done with a message, and the reactions to it. */
export function MessageActionMenu({ chat, message, anchor, onClose }: MessageMenuProps) {
  const { id: messageId, actions, editedAt } = message
  const [isExpanded, setIsExpanded] = useState(false)
  const allowed: readonly string[] = actions
  const entries = menuIcons.filter(({ id, needs = id }) => allowed.includes(needs))
  const canReact = actions.includes('react')
  const reacted = message.reactions.filter(({ mine }) => mine).map(({ emoji }) => emoji)

  function choose(id: string): unknown {
    if (id === 'more-reactions' || id === 'collapse-reactions') {
      setIsExpanded(id === 'more-reactions')
      return false // stays open
    }
    if (isMessageIntent(id)) return MESSAGE_INTENTS[id](chat, messageId)
    const selected = !reacted.includes(id)
    return void chat.thread.execute({ action: 'set-reaction', messageId, emoji: id, selected })
  }

  const quick = REACTION_EMOJIS.map((emoji) => ({
    id: emoji,
    label: emoji,
    pressed: reacted.includes(emoji),
    content: <PickerGlyph emoji={emoji} />,
  }))
  const more = {
    id: 'more-reactions',
    label: t('更多'),
    content: <Picture {...shellAsset('messageReactionsMore')} />,
  }

  const panel = (
    <MessageEmojiPicker
      selected={reacted}
      toolbar={
        <div role="toolbar" aria-label={chatText.emoji}>
          <MenuTools items={quick} />
          <button
            type="button"
            tabIndex={-1}
            aria-label={t('收起')}
            aria-expanded
            data-popup-action="collapse-reactions"
          >
            <Picture {...shellAsset('messageReactionsCollapse')} />
          </button>
        </div>
      }
    />
  )

  return (
    <DesktopMenu
      label={t('消息')}
      description={
        editedAt && entries.length > 0
          ? {
              icon: <Picture {...shellAsset('messageEditHistory')} />,
              text: formatEditedNote(editedAt),
            }
          : undefined
      }
      items={entries.map(({ id, label, icon }, index) => ({
        id,
        label: t(label),
        icon: <MenuIcon name={icon} />,
        danger: id === 'delete-local',
        separatorBefore: id === 'delete-local' && index > 0,
      }))}
      toolbar={canReact ? { label: chatText.emoji, items: [...quick, more] } : undefined}
      panel={canReact && isExpanded ? panel : undefined}
      anchor={anchor}
      onAction={choose}
      onClose={onClose}
    />
  )
}
