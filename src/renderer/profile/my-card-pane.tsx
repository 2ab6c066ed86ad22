/*
 * Draws the account's card with its picture, title, DID and QR code above a footer that saves the
 * code or shares the card. The pane keeps no state: the profile and the busy flag come in as
 * props, and a press goes straight to the owner's callbacks.
 */
import { AppText } from '@quorl/ui-shared/components'
import type { MyProfileView } from '../../bridge/profile/index.ts'
import { BrandedQrImage } from '../login/index.ts'
import { ProfileAvatar } from '../product-ui/index.ts'
import type { ProfileText } from './profile-text.ts'
import { SettingsEditFooter } from './settings-edit-footer.tsx'
import './my-card-pane.css'

interface MyCardPaneProps {
  profile: MyProfileView
  avatarUrl?: string
  labels: ProfileText
  /**
   * Blocks both buttons together, because saving and sharing exclude each other in the profile's
   * control.
   */
  busy: boolean
  onSave: () => void
  onShare: () => void
}

/** The account as others get to know it: a code to scan, or a card in a chat. */
export function MyCardPane({
  profile: { did, nickname, username, cardQr },
  avatarUrl,
  labels,
  busy,
  onSave,
  onShare,
}: MyCardPaneProps) {
  const title = nickname || (username && `@${username}`)
  return (
    <>
      <div className="my-card">
        <ProfileAvatar url={avatarUrl} size={56} />
        {title && (
          <AppText as="p" dir="auto">
            {title}
          </AppText>
        )}
        <bdo dir="ltr">{did}</bdo>
        <div className="my-card-code">
          <BrandedQrImage value={cardQr} label={labels.card} size={174} />
        </div>
      </div>
      <SettingsEditFooter
        secondary={labels.saveQr}
        primary={labels.shareCard}
        semiboldSecondary
        disableSecondary={busy}
        disablePrimary={busy}
        onSecondary={onSave}
        onPrimary={onShare}
      />
    </>
  )
}
