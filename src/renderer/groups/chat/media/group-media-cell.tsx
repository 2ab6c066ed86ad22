import { directionOf, text, type UiLocale } from '@quorl/ui-shared/i18n'
import { useState } from 'react'
import type { GroupMediaItem } from '../../../../bridge/groups/index.ts'
import { messageMenuTrigger } from '../../../chat/index.ts'
import { durationLabel, PlayGlyph } from '../../../media/index.ts'
import type { MenuAnchor } from '../../../product-ui/index.ts'

interface GroupMediaCellProps {
  item: GroupMediaItem
  locale: UiLocale
  onOpen: () => void
  /** Tells whether there is a picture to try again with. */
  onRetry: () => Promise<boolean>
  onOpenMenu: (anchor: MenuAnchor) => void
}

/** A picture or film. Another address of its small picture makes another cell. */
export function GroupMediaCell({ item, locale, onOpen, onRetry, onOpenMenu }: GroupMediaCellProps) {
  const { thumbnailUrl, mediaType } = item
  const [isBroken, setIsBroken] = useState(thumbnailUrl === undefined)
  const [isRetrying, setIsRetrying] = useState(false)
  const trigger = messageMenuTrigger(onOpenMenu, { direction: directionOf(locale) })
  const duration = mediaType === 'video' && durationLabel(item)

  async function retry(): Promise<void> {
    setIsRetrying(true)
    const isThere = await onRetry()
    setIsRetrying(false)
    if (isThere) setIsBroken(false)
  }

  if (isBroken) {
    return (
      <div className="group-media-cell" {...trigger}>
        <p>{text(locale, '加载失败 · 重试').split(' · ')[0]}</p>
        <button type="button" disabled={isRetrying} onClick={() => void retry()}>
          {text(locale, '重试')}
        </button>
      </div>
    )
  }
  return (
    <button
      type="button"
      className="group-media-cell"
      aria-label={text(locale, mediaType === 'video' ? '视频' : '图片')}
      {...trigger}
      onClick={onOpen}
    >
      <img
        src={thumbnailUrl}
        alt=""
        draggable={false}
        loading="lazy"
        onError={() => setIsBroken(true)}
      />
      {mediaType === 'video' && <PlayGlyph size={36} />}
      {duration && <span>{duration}</span>}
    </button>
  )
}
