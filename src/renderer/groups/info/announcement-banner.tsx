import { shellAsset } from '@quorl/ui-shared/assets'
import { languageOf, type UiLocale } from '@quorl/ui-shared/i18n'
import { IconButton, Picture } from '../../product-ui/index.ts'
import { useStore } from '../../state/index.ts'
import { groupAnnouncementText } from './group-announcement-text.ts'
import type { GroupNotes } from './group-notes.ts'
import './announcement-banner.css'

/** Tells in the chat of an announcement that nobody has read on this device. */
export function AnnouncementBanner({ notes, locale }: { notes: GroupNotes; locale: UiLocale }) {
  const { data } = useStore(notes.view)
  if (!data?.banner.visible) return null
  const labels = groupAnnouncementText(locale)
  return (
    <div className="announcement-banner" {...languageOf(locale)}>
      <button type="button" onClick={() => void notes.read('banner')}>
        <Picture {...shellAsset('groupAnnouncementSpeaker')} />
        <span>{labels.updated}</span>
      </button>
      <IconButton
        label={labels.dismiss}
        icon={shellAsset('panelClose')}
        onClick={notes.dismissBanner}
      />
    </div>
  )
}
