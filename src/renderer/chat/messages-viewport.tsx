import { EmptyHint } from '@quorl/ui-shared/components'
import { startOfDay } from '@quorl/ui-shared/formatters'
import { useEffect, useLayoutEffect, useRef, useSyncExternalStore } from 'react'
import { waitingText } from '../product-ui/index.ts'
import { useStore } from '../state/index.ts'
import { t } from './chat-text.ts'
import { MessageList } from './message-list.tsx'
import { fits, followScrolling } from './messages-scroll.ts'
import type { OpenChat } from './open-chat.ts'

const MINUTE = 60_000

/** A chat may be open past midnight, and a computer that sleeps keeps no timer until then. */
function everyMinute(tick: () => void): () => void {
  const timer = setInterval(tick, MINUTE)
  return () => clearInterval(timer)
}

/** Where the messages scroll. */
export function MessagesViewport({ chat }: { chat: OpenChat }) {
  const { thread } = chat
  const { page, blocks, error, pagingRequestId } = useStore(thread.view)
  const today = useSyncExternalStore(everyMinute, () => startOfDay(Date.now()))
  const viewport = useRef<HTMLElement>(null)
  const thumb = useRef<HTMLDivElement>(null)

  useLayoutEffect(() => {
    if (!viewport.current || !thumb.current) return
    return followScrolling(viewport.current, thumb.current, {
      onReachHistoryStart: thread.loadOlder,
      onFit: thread.fill,
    })
  }, [thread])

  // The size doesn't change with a page that brings nothing to draw, or with its late outcome.
  const olderCursor = page?.olderCursor
  useEffect(() => {
    const canLoad = olderCursor && !pagingRequestId
    if (canLoad && viewport.current && fits(viewport.current)) thread.fill()
  }, [thread, olderCursor, pagingRequestId])

  // Whoever has sent a message sees it, however far up they were reading.
  const lastSend = page?.lastComposerSendRequestId
  useLayoutEffect(() => {
    if (lastSend) viewport.current?.scrollTo(0, 0)
  }, [lastSend])

  return (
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
          {blocks && <MessageList chat={chat} blocks={blocks} today={today} />}
        </div>
      </section>
      <div className="scroll-track">
        <div ref={thumb} className="scroll-thumb" hidden />
      </div>
    </div>
  )
}
