import { EmptyHint } from '@quorl/ui-shared/components'
import { startOfDay } from '@quorl/ui-shared/formatters'
import { useEffect, useLayoutEffect, useRef } from 'react'
import { waitingText } from '../product-ui/index.ts'
import { useStore } from '../state/index.ts'
import { ChatHeader } from './chat-header.tsx'
import type { ChatPlace } from './chat-place.ts'
import { placeholderOf, t } from './chat-text.ts'
import { composerContext } from './composer-context.ts'
import { MessageComposer } from './message-composer.tsx'
import { MessageList } from './message-list.tsx'
import { MessageNoticeDialog } from './message-notice-dialog.tsx'
import { followScrolling, overflows } from './messages-scroll.ts'
import type { Thread } from './thread.ts'
import './messages-pane.css'

interface MessagesPaneProps extends Pick<ChatPlace, 'conversation' | 'onUnavailable'> {
  control: Thread
}

export function MessagesPane({ control, conversation, onUnavailable }: MessagesPaneProps) {
  const { page, blocks, error, tooLong, focusRequest, pagingRequestId, arrival } = useStore(
    control.view,
  )
  const { name, avatarUrl } = page?.header ?? conversation
  const viewport = useRef<HTMLElement>(null)
  const thumb = useRef<HTMLDivElement>(null)

  useLayoutEffect(() => {
    if (!viewport.current || !thumb.current) return
    return followScrolling(viewport.current, thumb.current, {
      onReachHistoryStart: control.loadOlder,
      onFit: control.fill,
    })
  }, [control])

  // The size doesn't change with a page that brings nothing to draw, or with its late outcome.
  const olderCursor = page?.olderCursor
  useEffect(() => {
    const canLoad = olderCursor && !pagingRequestId
    if (canLoad && viewport.current && !overflows(viewport.current)) control.fill()
  }, [control, olderCursor, pagingRequestId])

  // Whoever has sent a message sees it, however far up they were reading.
  const lastSend = page?.lastComposerSendRequestId
  useLayoutEffect(() => {
    if (lastSend) viewport.current?.scrollTo(0, 0)
  }, [lastSend])

  return (
    <div className="messages-pane">
      <ChatHeader
        {...conversation}
        name={name}
        avatarUrl={avatarUrl}
        onVoice={onUnavailable}
        onVideo={onUnavailable}
        onInfo={onUnavailable}
      />
      <div className="messages-region">
        <section
          ref={viewport}
          className="desktop-messages-viewport"
          aria-label={t('消息')}
          aria-busy={!blocks && !error}
          // biome-ignore lint/a11y/noNoninteractiveTabindex: so that the keyboard can scroll it
          tabIndex={0}
        >
          <div>
            {!blocks && (
              <div role="status" className="messages-feedback">
                <EmptyHint>{error ? t('操作失败') : waitingText(t('加载中…'))}</EmptyHint>
              </div>
            )}
            {blocks && (
              <MessageList blocks={blocks} today={startOfDay(Date.now())} onRetry={control.retry} />
            )}
          </div>
        </section>
        <div className="scroll-track">
          <div ref={thumb} className="scroll-thumb" hidden />
        </div>
      </div>
      <div role="status" className="messages-arrival">
        {arrival && (
          <p key={arrival.id}>
            {name}: {arrival.body.kind === 'text' ? arrival.body.text : placeholderOf(arrival.body)}
          </p>
        )}
      </div>
      <MessageComposer
        draft={control.draft}
        context={composerContext(page?.composer)}
        disabled={!blocks}
        focusRequest={focusRequest}
        onChange={control.changeText}
        onSubmit={control.submit}
        onCancelContext={control.cancelContext}
        onEmoji={onUnavailable}
        onAttachment={onUnavailable}
      />
      {tooLong && (
        <MessageNoticeDialog
          title={t('消息过长')}
          message={t('单条最多 20,000 个字符')}
          confirmLabel={t('返回编辑')}
          onConfirm={control.returnToEditor}
        />
      )}
    </div>
  )
}
