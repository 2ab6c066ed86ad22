import { t } from './chat-text.ts'
import type { ThreadPage } from './thread-page.ts'

/** What is being answered or edited. */
export interface ComposerContext {
  /** Tells one reply or edit from the next. */
  readonly key: string
  readonly isEdit: boolean
  readonly title: string
  readonly summary: string
  readonly isSaving: boolean
  /** Why the last try to save has failed. */
  readonly failure?: string
}

export function composerContext(page?: ThreadPage): ComposerContext | undefined {
  const composer = page?.composer
  if (page && composer?.mode === 'reply') {
    const { messageId, author, available, summary } = composer.target
    return {
      key: `reply:${messageId}`,
      isEdit: false,
      title: t('回复 {name}', { name: author }),
      summary: available ? summary : t('原消息不在当前范围'),
      isSaving: false,
    }
  }
  if (composer?.mode === 'edit') {
    return {
      key: `edit:${composer.messageId}`,
      isEdit: true,
      title: t('编辑消息'),
      summary: composer.originalText,
      isSaving: composer.status === 'saving',
      failure: composer.status === 'failed' ? t('保存失败，请重试') : undefined,
    }
  }
  return undefined
}
