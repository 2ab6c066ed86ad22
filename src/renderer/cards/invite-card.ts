/*
 * Picks the words and the role of a group invitation's card from who sent it and how it stands.
 * The table has an entry for each pairing of direction and state, so the lookup needs no fallback.
 */
import type { TextKey } from '@quorl/ui-shared/i18n'
import type { GroupInviteBody } from '../../bridge/chat/index.ts'
import { t } from '../chat/index.ts'

interface InviteCardLook {
  readonly label: TextKey
  /** Whether a button has the label, and not a note. */
  readonly actionable?: true
}

/**
 * A pending invitation stays a button for the receiver, while the sender gets notes in every
 * state.
 */
const LOOKS: Readonly<
  Record<'sent' | 'received', Record<GroupInviteBody['state'], InviteCardLook>>
> = {
  received: {
    open: { label: '加入群聊', actionable: true },
    joined: { label: '✓ 已加入群聊' },
    pending: { label: '待群主确认', actionable: true },
    expired: { label: '邀请已失效' },
  },
  sent: {
    open: { label: '已发送邀请 · 等待加入' },
    joined: { label: '对方已加入群聊' },
    pending: { label: '等待群主确认' },
    expired: { label: '邀请已失效' },
  },
}

/** What an invitation offers, or says of itself. */
export const inviteCardLook = (
  direction: keyof typeof LOOKS,
  state: GroupInviteBody['state'],
): InviteCardLook => LOOKS[direction][state]

/**
 * A count of 3 gives "3 名成员 · 群聊邀请"; zero or less leaves the number out.
 */
export const formatInviteCardSubtitle = (count: number): string =>
  count > 0 ? t('{count} 名成员 · 群聊邀请', { count }) : t('群聊邀请')
