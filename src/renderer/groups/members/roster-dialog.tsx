/*
 * Shows the searchable list of a group's members, with their number and, for the owner, a menu to
 * remove somebody. The list, the query and the viewer's role come from `control.members`, and
 * searches and removals go back as calls on the controller. Only the place of the open menu is
 * kept here. Choosing removal there starts a request, and `RemoveMemberDialog` at the end of the
 * dialog appears once the state reports it.
 */
import { shellAsset } from '@quorl/ui-shared/assets'
import type { UiLocale } from '@quorl/ui-shared/i18n'
import { memo, useCallback, useMemo, useState } from 'react'
import { GROUP_MEMBER_CAP, type RosterRow } from '../../../bridge/groups/index.ts'
import type { LoadState } from '../../../bridge/index.ts'
import { DesktopDialog, Picture, ProfileAvatar, SearchList } from '../../product-ui/index.ts'
import { latest, useStore } from '../../state/index.ts'
import { type MembersText, membersText } from './members-text.ts'
import { GroupRemoveMenu, RemoveMemberDialog } from './remove-member.tsx'
import type { Roster } from './roster.ts'
import './roster-dialog.css'

interface GroupRosterDialogProps {
  control: Roster
  locale: UiLocale
  /** What has the focus afterwards, if its former place is gone. */
  returnFocus?: string
  /**
   * The element is the button of the clicked row.
   */
  onMember: (member: RosterRow, element: Element) => void
  onClose: () => void
}

type Page = { readonly items: readonly RosterRow[]; readonly total: number }

/**
 * Reduces a page to its rows but keeps the load state. The earlier page is reduced as well, so its
 * rows remain available while a new one is loading or after a failure.
 */
const rowsOf = (roster: LoadState<Page>): LoadState<readonly RosterRow[]> => {
  if (roster.status === 'ready') return { status: 'ready', value: roster.value.items }
  return { ...roster, previous: roster.previous?.items }
}

interface MenuPlace {
  /**
   * A key and not the row itself, so that the menu can be checked against the members now listed.
   */
  readonly key: string
  readonly x: number
  readonly y: number
}

/** Everybody in the group. It is there before anybody knows them. */
export function GroupRosterDialog({
  control,
  locale,
  returnFocus,
  onMember,
  onClose,
}: GroupRosterDialogProps) {
  const { data } = useStore(control.members)
  const labels = useMemo(() => membersText(locale), [locale])
  const [menu, setMenu] = useState<MenuPlace>()
  // Turns a null roster into undefined, so that the checks below have one kind of missing value.
  const roster = data?.roster ?? undefined
  // Keeps the same object until the roster changes, since `rowsOf` builds a new one at each call.
  const rows = useMemo(() => roster && rowsOf(roster), [roster])
  const page = roster && latest(roster)
  // This is the viewer's role. Each row has a `role` of its own, and the menu needs both: the
  // viewer owns the group, and the row is a plain member other than the viewer.
  const isOwner = data?.role === 'owner'
  // Stays the same function across renders. A new one each time would make the memoized rows
  // render again whenever the menu opens or closes.
  const openMenu = useCallback((key: string, x: number, y: number) => setMenu({ key, x, y }), [])
  // Hides the menu once its member has left the list, for example after a new search, so that it
  // can't act on somebody no longer shown.
  const isListed = menu !== undefined && page?.items.some(({ key }) => key === menu.key)

  return (
    <DesktopDialog
      className="group-roster"
      testId="group-roster"
      title={labels.title}
      bold
      closeLabel={labels.close}
      locale={locale}
      initialFocus="input"
      returnFocus={returnFocus}
      onClose={onClose}
    >
      <SearchList
        labels={{
          search: labels.search,
          list: labels.title,
          loading: labels.loading,
          failed: labels.loadFailed,
          empty: labels.empty,
          noResults: () => labels.empty,
        }}
        query={data?.query ?? ''}
        rows={rows}
        byEnter
        readOnly={!data}
        onSearch={control.search}
      >
        {(members) =>
          members.map((member) => (
            <MemberRow
              key={member.key}
              member={member}
              labels={labels}
              onMember={onMember}
              onMenu={isOwner && !member.self && member.role === 'member' ? openMenu : undefined}
            />
          ))
        }
      </SearchList>
      <footer>
        <bdo dir="ltr">{page && labels.count(page.total, GROUP_MEMBER_CAP)}</bdo>
        <button type="button" className="roster-close" onClick={onClose}>
          {labels.close}
        </button>
      </footer>
      {isListed && (
        <GroupRemoveMenu
          anchor={{ kind: 'point', x: menu.x, y: menu.y }}
          locale={locale}
          labels={labels}
          onRemove={() => control.askToRemove(menu.key)}
          onClose={() => setMenu(undefined)}
        />
      )}
      <RemoveMemberDialog control={control} locale={locale} labels={labels} />
    </DesktopDialog>
  )
}

interface MemberRowProps {
  member: RosterRow
  labels: MembersText
  onMember: GroupRosterDialogProps['onMember']
  /** Missing for those who can't be removed. */
  onMenu?: (key: string, x: number, y: number) => void
}

/** Out of the tab order, because the arrow keys lead through the rows. */
const MemberRow = memo(function MemberRow({ member, labels, onMember, onMenu }: MemberRowProps) {
  // `self` and `role` are independent: an owner looking at their own row gets both the mark after
  // the name and the crown.
  const { key, name, avatarUrl, self, role } = member
  return (
    <button
      type="button"
      tabIndex={-1}
      aria-haspopup={onMenu && 'menu'}
      onClick={({ currentTarget }) => onMember(member, currentTarget)}
      onContextMenu={(event) => {
        // Runs for each row, so the browser's own menu stays away even where `onMenu` is missing
        // and nothing opens instead.
        event.preventDefault()
        // The pointer's place in the viewport becomes the anchor point of the menu.
        onMenu?.(key, event.clientX, event.clientY)
      }}
    >
      <span data-profile-anchor>
        <ProfileAvatar url={avatarUrl} size={36} />
      </span>
      <span className="roster-name">
        <bdi data-lines="one" title={name}>
          {name}
        </bdi>
        {self && labels.self}
      </span>
      {role === 'owner' && (
        <span className="roster-owner">
          <Picture {...shellAsset('groupOwnerCrown')} />
          {labels.owner}
        </span>
      )}
    </button>
  )
})
