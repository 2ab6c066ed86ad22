/*
 * Shows an account's picture and name, with a second line that never repeats the name.
 */
import { AppText } from '@quorl/ui-shared/components'
import type { AccountRow } from '../../bridge/accounts/index.ts'
import { ProfileAvatar } from '../product-ui/index.ts'
import './identity-label.css'

interface IdentityLabelProps {
  identity: AccountRow
  compact?: boolean
}

/** One of the saved accounts, by its name and whatever else tells it from others. */
export function IdentityLabel({
  identity: { title, username, shortDid, avatarUrl },
  compact = false,
}: IdentityLabelProps) {
  const handle = username && `@${username}`
  return (
    <span className="identity-label">
      <ProfileAvatar url={avatarUrl} size={compact ? 28 : 40} />
      <span>
        <AppText numberOfLines={1} dir="auto" title={title}>
          {title}
        </AppText>
        {handle && title !== handle ? (
          <AppText numberOfLines={1} dir="auto" title={handle}>
            {handle}
          </AppText>
        ) : (
          title !== shortDid && <bdo dir="ltr">{shortDid}</bdo>
        )}
      </span>
    </span>
  )
}
