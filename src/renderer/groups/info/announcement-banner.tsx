import { shellAsset } from '@quorl/ui-shared/assets'
import type { UiLocale } from '@quorl/ui-shared/i18n'
import { ChatBanner } from '../../product-ui/index.ts'
import { useStore } from '../../state/index.ts'
import { groupAnnouncementText } from './group-announcement-text.ts'
import type { GroupNotes } from './group-notes.ts'

interface AnnouncementBannerProps {
  notes: GroupNotes
  locale: UiLocale
  /** It goes, and its button with it. */
  onClosed: () => void
}

/** Tells in the chat of an announcement that nobody has read on this device. */
export function AnnouncementBanner({ notes, locale, onClosed }: AnnouncementBannerProps) {
  const { data } = useStore(notes.view)
  if (!data?.banner.visible) return null
  const labels = groupAnnouncementText(locale)
  return (
    <ChatBanner
      text={labels.updated}
      icon={shellAsset('groupAnnouncementSpeaker')}
      closeLabel={labels.dismiss}
      locale={locale}
      onOpen={() => void notes.read('banner')}
      onClose={() => {
        onClosed()
        notes.dismissBanner()
      }}
    />
  )
}
