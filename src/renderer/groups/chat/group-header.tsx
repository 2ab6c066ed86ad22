import { formatGroupJoinPreviewMembers } from '@quorl/ui-shared/i18n'
import type { GroupHeader as Header } from '../../../bridge/groups/index.ts'
import { ChatHeader, type OpenChat, t } from '../../chat/index.ts'
import { WORKSPACE_LOCALE } from '../../product-ui/index.ts'
import { latest, type Store, useStore } from '../../state/index.ts'
import type { OpenWorkspace } from '../../workspace/index.ts'
import { readOnlyReason } from './group-writing.ts'

function subtitleOf({ kind, role, memberCount }: Header): string | undefined {
  if (kind === 'privacy') return t('隐私群 · 成员匿名')
  const count = latest(memberCount)
  if (role === 'former-member' || count === undefined) return undefined
  return formatGroupJoinPreviewMembers(count, WORKSPACE_LOCALE, t)
}

/** What a chat's header says of a group. */
function groupHeaderPresentation(header: Header) {
  const { kind, name, avatarUrl, groupId } = header
  return { kind, name, avatarUrl, groupId, subtitle: subtitleOf(header) }
}

const CLOSED: Store<{ readonly isOpen: boolean }> = {
  get: () => SHUT,
  subscribe: () => () => {},
}
const SHUT = { isOpen: false }

/** Which group the chat is, with the way to what there is to know of it. */
export function GroupHeader({ workspace, chat }: { workspace: OpenWorkspace; chat: OpenChat }) {
  const { conversation, onUnavailable } = chat.place
  const { page } = useStore(chat.thread.view)
  const info = workspace.parts.find(({ groupInfo }) => groupInfo)?.groupInfo
  const { isOpen } = useStore(info?.view ?? CLOSED)
  const header = page && 'groupId' in page.header ? page.header : undefined
  const toggle = info?.toggle ?? onUnavailable
  const reason = readOnlyReason(page?.sendPermission)?.reason
  const isOver = reason === 'not-member' || reason === 'dissolved'
  return (
    <ChatHeader
      {...(header ? groupHeaderPresentation(header) : conversation)}
      groupInfoOpen={isOpen}
      onVoice={onUnavailable}
      onVideo={onUnavailable}
      onInfo={toggle}
      onOpenPeerAvatar={isOver ? toggle : undefined}
    />
  )
}
