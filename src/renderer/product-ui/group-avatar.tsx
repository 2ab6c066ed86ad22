/*
 * Draws a group's avatar from the best source there is: the picture at `url`, else a figure in
 * colours derived from `groupId`, else a shared picture for the kind of group. A picture that
 * fails to load moves the avatar on to the next source. All of it is hidden from screen readers,
 * so the group's name has to stand beside it.
 */
import { type ShellAssetName, shellAsset } from '@quorl/ui-shared/assets'
import {
  GROUP_AVATAR_PALETTE,
  GROUP_AVATAR_RATIO,
  groupAvatarColorIndex,
} from '@quorl/ui-shared/theme'
import { useState } from 'react'
import { Picture } from './picture.tsx'
import './group-avatar.css'

const LARGE = {
  group: 'groupInfoAvatar',
  privacy: 'groupInfoPrivacyAvatar',
  badge: 'groupInfoPrivacyBadge',
} as const

const MEDIUM = {
  group: 'rowGroupAvatar',
  privacy: 'rowPrivacyAvatar',
  badge: 'rowPrivacyBadge',
} as const

/**
 * Its keys are the sizes that `GroupAvatar` accepts. `satisfies` checks the asset names yet keeps
 * the keys exact, so a new size needs only a new row here.
 */
const ART = {
  36: { group: 'headerGroupAvatar', privacy: 'headerPrivacyAvatar', badge: 'headerPrivacyBadge' },
  40: MEDIUM,
  48: MEDIUM,
  64: LARGE,
  80: LARGE,
} satisfies Record<number, Record<'group' | 'privacy' | 'badge', ShellAssetName>>

/**
 * Has no badge, which is why an avatar that is being edited must not ask for one.
 */
const EDITED_ART = { group: 'groupEditAvatar', privacy: 'groupEditPrivacyAvatar' } as const

interface GroupAvatarProps {
  kind: 'group' | 'privacy'
  size: keyof typeof ART
  url?: string
  groupId?: string
  editing?: boolean
}

/** A group's own picture, else one in the colours that its id gives it on every device. */
export function GroupAvatar({ kind, size, url, groupId, editing = false }: GroupAvatarProps) {
  // Holds the last address that failed, not a mere flag: another `url` is tried at once without a
  // reset. If that fails too, it takes the place of the first, which would then be tried again.
  const [failedUrl, setFailedUrl] = useState<string>()
  const hasPicture = url && url !== failedUrl
  // Matters only with neither a picture nor an id to draw from.
  const art = editing ? EDITED_ART : ART[size]
  // The shared picture for `privacy` goes without a badge; a group's own picture and the coloured
  // figure get one.
  const hasBadge = kind === 'privacy' && !editing && (hasPicture || groupId)

  return (
    <span className="group-avatar" aria-hidden style={{ inlineSize: size, blockSize: size }}>
      {hasPicture ? (
        <img src={url} alt="" draggable={false} onError={() => setFailedUrl(url)} />
      ) : groupId ? (
        <DefaultGroupAvatar groupId={groupId} size={size} />
      ) : (
        <Picture {...shellAsset(art[kind])} />
      )}
      {hasBadge && <Picture {...shellAsset(ART[size].badge)} className="group-avatar-badge" />}
    </span>
  )
}

interface DefaultGroupAvatarProps {
  groupId: string
  size: number
}

function DefaultGroupAvatar({ groupId, size }: DefaultGroupAvatarProps) {
  const { bg, fg } = GROUP_AVATAR_PALETTE[groupAvatarColorIndex(groupId)]
  // The shapes are drawn in a fixed box of 26 by 26, so this width alone scales them along with
  // the avatar.
  const glyph = size * GROUP_AVATAR_RATIO.glyph
  return (
    <span className="group-avatar-default" style={{ background: bg }}>
      <svg width={glyph} height={glyph} viewBox="0 0 26 26" fill={fg} aria-hidden="true">
        <circle cx="13" cy="8.6" r="4.1" />
        <path d="M5.3 20.8c.4-4.3 3.6-6.7 7.7-6.7s7.3 2.4 7.7 6.7c.1.7-.4 1.2-1.1 1.2H6.4c-.7 0-1.2-.5-1.1-1.2Z" />
        <path d="M4.7 7.7a2.8 2.8 0 1 1 0 5.6 2.8 2.8 0 0 1 0-5.6Zm16.6 0a2.8 2.8 0 1 1 0 5.6 2.8 2.8 0 0 1 0-5.6Z" />
        <path d="M.9 18.5c.2-2.7 1.7-4.3 3.9-4.3.5 0 .9.1 1.3.2-1.6 1.3-2.6 3-2.9 5.1H1.8c-.6 0-1-.4-.9-1Zm24.2 0c-.2-2.7-1.7-4.3-3.9-4.3-.5 0-.9.1-1.3.2 1.6 1.3 2.6 3 2.9 5.1h1.4c.6 0 1-.4.9-1Z" />
      </svg>
    </span>
  )
}
