/*
 * Draws a voice message as one play button with its length beside it. The button keeps no state of
 * its own: it reads the thread's viewer and sends commands back to the thread, so the sign it
 * shows follows whatever the viewer holds.
 */
import { useSyncExternalStore } from 'react'
import { type BubbleProps, MessageMeta, t } from '../chat/index.ts'
import { formatUpload } from './media-text.ts'
import { durationLabel } from './message-media-bubble.tsx'
import { PlayGlyph } from './play-glyph.tsx'
import './message-voice-bubble.css'

/** Somebody's voice. It plays in the chat itself. */
export function MessageVoiceBubble({ chat, message }: BubbleProps<'voice'>) {
  const { asset } = message.body
  const { id: assetId } = asset
  const { view, execute } = chat.thread
  const state = useSyncExternalStore(view.subscribe, () => {
    const viewer = view.get().page?.viewer
    // A viewer that holds another asset counts as none here, so a bubble falls back to its play
    // sign once a different file is opened.
    if (!viewer || viewer.status === 'closed' || viewer.assetId !== assetId) return
    return viewer.status === 'voice' && viewer.playing ? 'playing' : viewer.status
  })
  const isPlaying = state === 'playing'
  // A paused voice is still open and is resumed by set-playing; in any other state a press asks
  // for a preview.
  const isOpen = isPlaying || state === 'voice'
  const label = message.status === 'sending' ? formatUpload(message.upload?.ratio) : undefined

  return (
    <div className="voice-body">
      <button
        type="button"
        data-asset-id={assetId}
        disabled={state === 'loading'}
        aria-label={t(isPlaying ? '暂停' : '播放')}
        onClick={() =>
          void execute(
            isOpen
              ? { action: 'set-playing', playing: !isPlaying }
              : { action: 'preview', assetId },
          )
        }
      >
        <PlayGlyph playing={isPlaying} size={16} />
      </button>
      <span className="voice-length">
        {durationLabel(asset)}
        <MessageMeta chat={chat} message={message} label={label} />
      </span>
    </div>
  )
}
