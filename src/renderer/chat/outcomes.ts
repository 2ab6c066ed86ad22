import { DESKTOP_FORWARD_TEXT } from '@quorl/ui-shared/i18n'
import type { ErrorCode } from '../../bridge/index.ts'
import { WORKSPACE_LOCALE } from '../product-ui/index.ts'
import { attachmentErrorMessage } from './attachment-error.ts'
import { t } from './chat-text.ts'
import type { ChatCommand, ThreadPage } from './thread-page.ts'

/** What the user is told. Without a text nothing, because it shows elsewhere. */
type Told = string | undefined

/** What the user hears of a command, apart from what the next snapshot shows. */
export interface Outcome {
  /** It is done. `before` is the chat as it was when the command was sent. */
  readonly done?: (page: ThreadPage, before?: ThreadPage) => Told
  /** It was taken, but could not be done. Without this, the user hears that something failed. */
  readonly failed?: (code: ErrorCode) => Told
  /** It was not even taken. */
  readonly refused?: (code: ErrorCode) => Told
}

/** By action. Whatever has no line is told of only when it fails. */
export type Outcomes = { readonly [Action in ChatCommand['action']]?: Outcome }

const nothing = () => undefined

const isGroup = ({ sendPermission }: ThreadPage): boolean => sendPermission !== undefined

const forwarding: Outcome = {
  // A group's forwarding may go on after the command.
  done: (page) =>
    isGroup(page) && page.forward.status !== 'closed'
      ? undefined
      : DESKTOP_FORWARD_TEXT[WORKSPACE_LOCALE].success,
  failed: nothing,
}

export const OUTCOMES: Outcomes = {
  copy: { done: () => t('已复制') },
  'delete-local': { done: () => t('已删除') },
  'confirm-delete': {
    done: (_, before) => t('{length} 条已删除', { length: before?.selection.ids.length }),
  },
  'submit-forward': forwarding,
  'retry-forward': forwarding,
  'stage-attachments': { failed: attachmentErrorMessage, refused: attachmentErrorMessage },
  'submit-attachments': { failed: nothing, refused: nothing },
}

/** Failures that the chat shows by itself, whatever was asked for. */
export function isShownInChat(code: ErrorCode, page: ThreadPage): boolean {
  if (code === 'ERR_CANCELLED') return isGroup(page)
  const isFull = (download: ThreadPage['downloads'][string]) =>
    download.status === 'failed' && download.error.code === 'ERR_DISK_FULL'
  return code === 'ERR_DISK_FULL' && Object.values(page.downloads).some(isFull)
}
