/*
 * Draws the details of a group from a profile's load state and a set of callbacks, without reading
 * a store. The load state is settled first: a failure gives a retry button, loading gives just the
 * identity known from the list, and a ready profile gives the full panel. There, role, kind and
 * the entries' states decide which tiles and rows appear, while the presence of a callback decides
 * whether a row can be used. Rows carry an id in the markup, by which dialogs opened from them
 * return the focus.
 */
import { type ShellAssetName, shellAsset } from '@quorl/ui-shared/assets'
import type { ReactNode } from 'react'
import type { GroupInfoProfile } from '../../../bridge/groups/index.ts'
import type { LoadState } from '../../../bridge/index.ts'
import { GroupAvatar, Picture } from '../../product-ui/index.ts'
import { hasJoinRequests } from './group-info.ts'
import type { GroupInfoLabels } from './group-info-text.ts'
import './group-info-panel.css'

/** What can be done from the panel. Whatever is missing can't be done now. */
export interface GroupInfoActions {
  onRefresh: () => void
  onFocusComposer: () => void
  onMutedChange: (muted: boolean) => void
  /**
   * The same callback opens the roster and the adding of members, so both rows become usable or
   * unusable together.
   */
  onMembers?: (entry: 'roster' | 'add') => void
  onInvite?: () => void
  onMedia?: () => void
  onEditDescription?: () => void
  onViewAnnouncement?: () => void
  onJoinRequests?: () => void
  onExit?: () => void
}

interface GroupInfoPanelProps extends GroupInfoActions {
  profile: LoadState<GroupInfoProfile>
  /** As the list has it, until there is more. */
  identity: Pick<GroupInfoProfile, 'kind' | 'name' | 'avatarUrl'>
  /**
   * Needed beside the profile because the avatar takes it too, even while only the identity is
   * known.
   */
  groupId?: string
  description?: string
  /**
   * Undefined and 0 both leave the badge out.
   */
  pendingJoinRequests?: number
  labels: GroupInfoLabels
}

/** A group, beside its chat. */
export function GroupInfoPanel(props: GroupInfoPanelProps) {
  const { profile, identity, labels, onRefresh } = props
  if (profile.status === 'ready') return <Panel {...props} profile={profile.value} />
  // While loading, only the identity is passed on, so neither a member count nor rows are drawn
  // yet.
  if (profile.status === 'loading') return <GroupIdentity {...props} {...identity} />
  return (
    <button type="button" className="group-info-retry" onClick={onRefresh}>
      {labels.failed}
    </button>
  )
}

/**
 * From here on the profile is the loaded value, no longer a load state, so the parts below need no
 * check for loading.
 */
function Panel(props: Omit<GroupInfoPanelProps, 'profile'> & { profile: GroupInfoProfile }) {
  const { profile, labels, pendingJoinRequests, onJoinRequests, onExit } = props
  const { role, memberCount, entries } = profile
  const isInside = role !== 'former-member'
  // The count is left out for former members and while it isn't ready. The header then has no such
  // line, and the members row falls back to its plain label.
  const count =
    isInside && memberCount.status === 'ready' ? labels.memberCount(memberCount.value) : undefined
  // This one key picks the entry, whose state can hide the button, and the button's label. An
  // owner dissolves the group, others leave it.
  const exit = role === 'owner' ? 'dissolve' : 'leave'
  return (
    <div className="group-info">
      <GroupIdentity {...props} {...profile} count={count} />
      {isInside && <Tiles {...props} />}
      <Rows {...props} count={count} />
      {hasJoinRequests(profile) && (
        <div className="group-info-rows">
          <GroupInfoRow
            id="join-requests"
            icon="groupInfoRequests"
            label={labels.joinRequests}
            detail={labels.joinRequestsHint}
            badge={pendingJoinRequests ? labels.number(pendingJoinRequests) : undefined}
            onPress={onJoinRequests}
          />
        </div>
      )}
      {isInside && entries[exit].state !== 'hidden' && (
        <button
          type="button"
          className="group-info-exit"
          data-group-info-row="exit"
          aria-disabled={!onExit}
          onClick={onExit}
        >
          {labels.exit[exit]}
        </button>
      )}
    </div>
  )
}

interface GroupIdentityProps extends Pick<GroupInfoProfile, 'kind' | 'name' | 'avatarUrl'> {
  groupId?: string
  count?: string
  labels: GroupInfoLabels
}

/**
 * Used with the list's identity before the profile is there and with the profile's own fields
 * after. Callers spread these last, so they win over props of the same name.
 */
const GroupIdentity = ({ kind, name, avatarUrl, groupId, count, labels }: GroupIdentityProps) => (
  <header className="panel-identity">
    <GroupAvatar kind={kind} size={64} url={avatarUrl} groupId={groupId} />
    <h3 data-lines="one" dir="auto" title={name}>
      {name}
    </h3>
    {count && <p>{count}</p>}
    {kind === 'privacy' && <p>{labels.privacy}</p>}
  </header>
)

type PanelProps = Parameters<typeof Panel>[0]

function Tiles({ profile, labels, onFocusComposer, onMutedChange }: PanelProps) {
  const { muted, entries } = profile
  // A tile without a callback stays in place and is marked as disabled for assistive technology,
  // but it can still take the focus. The pressed state is passed for muting alone, as that tile is
  // a switch: its label names what a press will do, and its pressed state tells what holds now.
  const tile = (icon: ShellAssetName, label: string, onPress?: () => void, pressed?: boolean) => (
    <button type="button" aria-disabled={!onPress} aria-pressed={pressed} onClick={onPress}>
      <Picture {...shellAsset(icon)} />
      <span>{label}</span>
    </button>
  )
  return (
    <div className="group-info-tiles">
      {tile('groupInfoMessage', labels.message, onFocusComposer)}
      {tile(
        'groupInfoMute',
        muted ? labels.unmute : labels.mute,
        () => onMutedChange(!muted),
        muted,
      )}
      {entries.search.state !== 'hidden' && tile('groupInfoSearch', labels.searchChat)}
      {tile('groupInfoMore', labels.more)}
    </div>
  )
}

/**
 * The remaining props are gathered as actions, so a callback that is missing arrives as undefined
 * and leaves its row disabled.
 */
function Rows({
  profile,
  labels,
  count,
  description,
  ...actions
}: PanelProps & { count?: string }) {
  const { kind, role, entries, announcement } = profile
  const { onMembers, onInvite, onMedia, onEditDescription, onViewAnnouncement } = actions
  const isNormal = kind === 'group'
  const isOwner = role === 'owner'
  // Former members get rows to read, not to press. Media is the exception and decides for itself.
  const isReadOnly = role === 'former-member'

  // Turns an entry of the profile into a row, or into nothing when the entry is hidden. Other
  // states still show the row; whether it reacts depends on onPress.
  function row(
    entry: 'members' | 'addMembers' | 'invite' | 'media' | 'description' | 'announcement',
    about: Omit<GroupInfoRowProps, 'id'>,
  ): ReactNode {
    if (entries[entry].state === 'hidden') return null
    // The id ends up in the markup, where selectors look for it, so it must stay as it is when an
    // entry is renamed.
    const id = entry === 'addMembers' ? 'add-members' : entry
    // What the caller passes is spread last and can override readOnly. A former member's media row
    // thus becomes a button when onMedia exists and plain text when it doesn't, while the other
    // rows keep the value set here.
    return <GroupInfoRow id={id} readOnly={isReadOnly && entry !== 'media'} {...about} />
  }

  return (
    <div className="group-info-rows">
      {isNormal &&
        row('members', {
          icon: 'groupInfoMembers',
          label: count ?? labels.members,
          onPress: onMembers && (() => onMembers('roster')),
        })}
      {!isNormal && isOwner && count && (
        <GroupInfoRow id="privacy-count" icon="groupInfoMembers" label={count} readOnly />
      )}
      {isNormal &&
        isOwner &&
        row('addMembers', {
          icon: 'groupInfoAdd',
          label: labels.addMembers,
          onPress: onMembers && (() => onMembers('add')),
        })}
      {row('invite', { icon: 'groupInfoInvite', label: labels.invite, onPress: onInvite })}
      {row('media', {
        icon: 'groupInfoMedia',
        label: labels.media,
        readOnly: isReadOnly && !onMedia,
        onPress: onMedia,
      })}
      {row('description', {
        icon: 'groupInfoDescription',
        label: labels.description,
        detail: description,
        onPress: onEditDescription,
      })}
      {row('announcement', {
        icon: 'groupInfoAnnouncement',
        label: labels.announcement,
        detail: announcement,
        onPress: onViewAnnouncement,
      })}
    </div>
  )
}

interface GroupInfoRowProps {
  /** By which dialogs find the way back. */
  id: string
  icon: ShellAssetName
  label: string
  detail?: string
  badge?: string
  /**
   * A read-only row is a plain element that can't take the focus. That differs from a row without
   * onPress, which remains a button and is merely marked as disabled.
   */
  readOnly?: boolean
  onPress?: () => void
}

function GroupInfoRow({ id, icon, label, detail, badge, readOnly, onPress }: GroupInfoRowProps) {
  // The detail is text written by people and may run in another direction than the interface. The
  // bdi element keeps it from reordering what surrounds it.
  const content = (
    <>
      <Picture {...shellAsset(icon)} />
      <span className="group-info-lines">
        <span>{label}</span>
        {detail && <bdi>{detail}</bdi>}
      </span>
      {badge && <span className="group-info-badge">{badge}</span>}
    </>
  )
  return readOnly ? (
    <div className="group-info-row" data-group-info-row={id}>
      {content}
    </div>
  ) : (
    <button
      type="button"
      className="group-info-row"
      data-group-info-row={id}
      aria-disabled={!onPress} // which keeps the focus
      onClick={onPress}
    >
      {content}
    </button>
  )
}
