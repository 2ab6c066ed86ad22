import { type ShellAssetName, shellAsset } from '@quorl/ui-shared/assets'
import { PrimaryButton } from '@quorl/ui-shared/components'
import { R } from '@quorl/ui-shared/theme'
import { type KeyboardEvent, useLayoutEffect, useRef, useSyncExternalStore } from 'react'
import { IconButton } from '../product-ui/index.ts'
import type { Store } from '../state/index.ts'
import { chatText, t } from './chat-text.ts'
import type { ComposerContext } from './composer-context.ts'
import { composerKeyAction } from './composer-keyboard.ts'
import { useComposerFocus } from './use-composer-focus.ts'
import './message-composer.css'

interface MessageComposerProps {
  draft: Store<{ text: string }>
  context?: ComposerContext
  disabled: boolean
  /** Each new value asks for the focus. */
  focusRequest: number
  onChange: (text: string) => void
  onSubmit: () => void
  onCancelContext: () => void
  onEmoji: () => void
  onAttachment: () => void
}

/** Where messages are written. The text is its owner's. */
export function MessageComposer({
  draft,
  context,
  disabled,
  focusRequest,
  onChange,
  onSubmit,
  onCancelContext,
  onEmoji,
  onAttachment,
}: MessageComposerProps) {
  const input = useRef<HTMLTextAreaElement>(null)
  const isSaving = context?.isSaving ?? false
  const isDisabled = disabled || isSaving
  const hasText = useSyncExternalStore(draft.subscribe, () => draft.get().text.trim() !== '')
  const canSubmit = hasText && !isDisabled

  // Past React, so that no drawing stands between a key and its letter.
  useLayoutEffect(() => {
    function showDraft(): void {
      const { text } = draft.get()
      if (input.current && input.current.value !== text) input.current.value = text
    }
    showDraft()
    return draft.subscribe(showDraft)
  }, [draft])
  useComposerFocus(input, { context, isDisabled, focusRequest })

  function press(event: KeyboardEvent): void {
    const action = composerKeyAction(event.nativeEvent, canSubmit)
    if (action !== 'native') event.preventDefault()
    if (action === 'submit') onSubmit()
  }

  function pressSend(): void {
    onSubmit()
    input.current?.focus({ preventScroll: true }) // whoever has sent a message writes the next
  }

  const tool = (label: string, icon: ShellAssetName, onClick: () => void) => (
    <IconButton label={label} icon={shellAsset(icon)} disabled={isDisabled} onClick={onClick} />
  )

  return (
    <div className="composer" aria-busy={isSaving}>
      {context && (
        <div className="composer-context">
          <p>{context.title}</p>
          <p>{context.summary}</p>
          <IconButton
            className="composer-cancel"
            label={t('取消')}
            icon={shellAsset('panelClose')}
            disabled={isDisabled}
            onClick={onCancelContext}
          />
        </div>
      )}
      <div className="composer-tools">
        {tool(chatText.emoji, 'composerEmoji', onEmoji)}
        {tool(chatText.attachment, 'composerAttachment', onAttachment)}
      </div>
      <textarea
        ref={input}
        rows={1}
        dir="auto"
        placeholder={t('输入消息')}
        aria-label={t('输入消息')}
        disabled={isDisabled}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={press}
      />
      <div className="composer-end">
        {context?.failure ? (
          <p role="status" data-failed>
            {context.failure}
          </p>
        ) : (
          <p>{chatText.sendHint}</p>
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
