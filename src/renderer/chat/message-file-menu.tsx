/*
 * Builds the menu of a file message from a fixed table, cut down to what the message allowed when
 * the menu was mounted. A choice then takes one of two ways: shared intents run with the message's
 * id, while the two file actions go to the thread with the asset's id.
 */
import { desktopFileText } from '@quorl/ui-shared/i18n'
import { useState } from 'react'
import { DesktopMenu, MenuIcon, type MenuIconName, WORKSPACE_LOCALE } from '../product-ui/index.ts'
import { t } from './chat-text.ts'
import { isMessageIntent, MESSAGE_INTENTS, type MessageIntent } from './message-intents.ts'
import type { MessageMenuProps } from './open-chat.ts'

type FileAction = MessageIntent | 'reveal-file' | 'save-as'

const { revealFile, saveAs } = desktopFileText(WORKSPACE_LOCALE)

const fileActions: readonly { id: FileAction; label: string; icon: MenuIconName }[] = [
  { id: 'reply', label: t('回复'), icon: 'menuReply' },
  { id: 'forward', label: t('转发'), icon: 'menuForward' },
  { id: 'reveal-file', label: revealFile, icon: 'menuRevealFile' },
  { id: 'save-as', label: saveAs, icon: 'menuSaveFile' },
  { id: 'select', label: t('选择'), icon: 'menuSelect' },
  { id: 'delete-local', label: t('删除'), icon: 'menuDelete' },
]

/** What can be done with a message that is a file. */
export function MessageFileMenu({ chat, message, anchor, onClose }: MessageMenuProps<'file'>) {
  const { id: messageId, body } = message
  // No entry comes under the pointer when the file has left.
  const [allowed] = useState<readonly string[]>(message.actions)
  const isStored = allowed.includes('forward') // until then it can be fetched by nobody

  function choose(action: FileAction): void {
    // The guard also narrows the type: past it only 'reveal-file' and 'save-as' are left, and both
    // serve as action names as they are.
    if (isMessageIntent(action)) MESSAGE_INTENTS[action](chat, messageId)
    else void chat.thread.execute({ action, assetId: body.asset.id })
  }

  // The index counts after the filter. If 'delete-local' is the only action allowed, it stands at
  // 0 and gets no separator.
  return (
    <DesktopMenu
      label={t('文件')}
      items={fileActions
        .filter(({ id }) => (isMessageIntent(id) ? allowed.includes(id) : isStored))
        .map(({ icon, ...entry }, index) => ({
          ...entry,
          icon: <MenuIcon name={icon} />,
          danger: entry.id === 'delete-local',
          separatorBefore: entry.id === 'delete-local' && index > 0,
        }))}
      anchor={anchor}
      onAction={choose}
      onClose={onClose}
    />
  )
}
