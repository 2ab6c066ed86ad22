import { PrimaryButton } from '@quorl/ui-shared/components'
import { R } from '@quorl/ui-shared/theme'
import { type KeyboardEvent, useSyncExternalStore } from 'react'
import { inOrder, waitingText, wrapped } from '../product-ui/index.ts'
import { useStore } from '../state/index.ts'
import { chatText, t } from './chat-text.ts'
import { composerContext } from './composer-context.ts'
import { ComposerContextBar } from './composer-context-bar.tsx'
import { ComposerEmoji } from './composer-emoji.tsx'
import { composerKeyAction } from './composer-keyboard.ts'
import type { OpenChat } from './open-chat.ts'
import { useComposerFocus } from './use-composer-focus.ts'
import { useWholeWords } from './use-whole-words.ts'
import './message-composer.css'

/** What stands around the text area: what it is for, the tools, and the way to send. */
export function MessageComposer({ chat }: { chat: OpenChat }) {
  const { thread, field, parts } = chat
  const { draft } = thread
  const { page, blocks, error, focusRequest, justOpened } = useStore(thread.view)
  const writing = useStore(thread.writing)
  const { edition } = useStore(field.view)
  const context = composerContext(page)
  const isSaving = context?.isSaving ?? false
  const isClosed = error !== undefined || isSaving || writing.disabled
  const isDisabled = isClosed || !blocks
  const hasText = useSyncExternalStore(draft.subscribe, () => draft.get().text.trim() !== '')
  const canSubmit = hasText && writing.canSend && !isClosed

  const { writing: wholeWords, pressing } = useWholeWords(field)
  useComposerFocus(field, { context, isDisabled: isClosed, focusRequest, justOpened })

  function press(event: KeyboardEvent): void {
    const action = composerKeyAction(event.nativeEvent, canSubmit)
    if (action !== 'native') event.preventDefault()
    if (action === 'submit') void thread.submit()
  }

  function pressSend(): void {
    void thread.submit()
    field.focus() // whoever has sent a message writes the next
  }

  return (
    <div className="composer" aria-busy={isSaving}>
      {context && (
        <ComposerContextBar
          context={context}
          disabled={isDisabled}
          onCancel={thread.cancelContext}
        />
      )}
      <div className="composer-tools">
        <span {...pressing}>
          <ComposerEmoji key={context?.key} field={field} disabled={isDisabled} />
        </span>
        {inOrder(
          parts.map(({ attachmentControl }) => attachmentControl),
          { chat },
        )}
      </div>
      {wrapped(
        <textarea
          key={edition}
          ref={field.attach}
          rows={1}
          dir="auto"
          placeholder={t('输入消息')}
          aria-label={t('输入消息')}
          disabled={isClosed}
          onKeyDown={press}
          {...wholeWords}
        />,
        parts.map(({ mentionInput }) => mentionInput),
        { chat },
      )}
      <div className="composer-end" {...pressing}>
        {context?.failure ? (
          <p role="status" data-failed>
            {context.failure}
          </p>
        ) : (
          <p>{waitingText(writing.hint ?? chatText.sendHint)}</p>
        )}
        <PrimaryButton
          label={context?.isEdit ? chatText.save : t('发送')}
          height={32}
          radius={R.sm}
          fontSize={14}
          disabled={!canSubmit}
          onPress={pressSend}
        />
      </div>
    </div>
  )
}
