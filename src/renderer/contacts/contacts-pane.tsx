/*
 * Shows the column of contacts: search field, heading with the sort button, the scrolling list
 * and, in the order by name, a rail of letters. What is listed comes from the store of `control`,
 * and searches, sorting and retries go back to it; the pane itself keeps just the open menu and
 * the row last focused. Two layout effects move the list, one to its top when the query or order
 * changes, one to a contact that is to be revealed. Rows get flat values from `drawn`, so that
 * unchanged ones are not drawn again.
 */
import { shellAsset } from '@quorl/ui-shared/assets'
import { AppText } from '@quorl/ui-shared/components'
import { memo, useLayoutEffect, useRef, useState } from 'react'
import type { ContactListRow } from '../../bridge/contacts/index.ts'
import { ConversationsHeader } from '../conversations/index.ts'
import { IconButton, Picture, stepByArrows, waitingText } from '../product-ui/index.ts'
import { latest, useStore } from '../state/index.ts'
import { ContactIndexBar } from './contact-index-bar.tsx'
import { type ContactList, contactOf } from './contact-list.ts'
import { ContactRow } from './contact-row.tsx'
import { ContactSortMenu } from './contact-sort-menu.tsx'
import { contactLabels, isOnline } from './contacts-text.ts'
import { useLetters } from './use-letters.ts'
import './contacts-pane.css'

interface ContactsPaneProps {
  control: ContactList
  /**
   * False while another tab is shown. The pane stays mounted then, and a contact to be revealed
   * waits until it is true again.
   */
  active: boolean
  onSelect: (id: string) => void
  onCreateContact: () => void
}

/** The column of contacts. It stays when another tab is shown, and a key in a chat leaves it alone. */
export const ContactsPane = memo(function ContactsPane({
  control,
  active,
  onSelect,
  onCreateContact,
}: ContactsPaneProps) {
  const { list, searchText, selected, revealId } = useStore(control.view)
  const { sections, sort, query, total } = list
  const area = useRef<HTMLDivElement>(null)
  // The button that opened the sort menu, which is both the menu's anchor and the sign that it is
  // open; undefined when closed.
  const [sortTrigger, setSortTrigger] = useState<Element>()
  // The row that last had the focus. The id may outlive its row, so it is checked against the list
  // before use.
  const [focusedId, setFocusedId] = useState<string>()

  // Groups without rows are dropped, or they would leave an empty heading and a letter that leads
  // to nobody.
  const shown = (latest(sections) ?? []).filter(({ rows }) => rows.length > 0)
  const isSearching = query !== ''
  const title = isSearching ? contactLabels.searchResults : contactLabels.title
  // Waits for `ready`, so that a search still under way or failed is not reported as having found
  // nobody.
  const isWithoutResult = isSearching && sections.status === 'ready' && total === 0
  // Letters make sense only in the whole list ordered by name. A group without an index adds none:
  // the indexes A, null and C give A and C.
  const letters = sort === 'name' && !isSearching ? shown.flatMap(({ index }) => index ?? []) : []
  const rail = useLetters(area, letters, active, sections)
  // One row takes Tab: the last focused, else the selected, else the first. If a search hides the
  // focused row but not the selected one, Tab leads to the selected one. Without the checks
  // against the list, Tab could miss the rows altogether.
  const tabStop =
    [focusedId, selected?.id].find((id) => contactOf(list, id)) ?? shown[0]?.rows[0]?.id

  // biome-ignore lint/correctness/useExhaustiveDependencies: another list begins at its top
  useLayoutEffect(() => {
    // A layout effect runs before painting, so the new list is not seen at the old one's offset.
    // The rail is reset afterwards, when the list is already at its top.
    area.current?.scrollTo(0, 0)
    rail.reset()
  }, [query, sort])

  // Has to stay below the effect above: React runs them in order, so when a query ends and a
  // contact is to be revealed at once, the list goes to its top first and then to the contact.
  useLayoutEffect(() => {
    // Leaves `revealId` standing until the row can be found, so the effect tries again with the
    // next list or when the tab comes back.
    if (!active || !revealId || sections.status !== 'ready' || !contactOf(list, revealId)) return
    area.current
      ?.querySelector(`[data-contact-id="${revealId}"]`)
      ?.scrollIntoView({ block: 'nearest' })
    // Ends the request. If it stayed, each later change of the list would pull the user back to
    // this row.
    control.revealed()
  }, [active, revealId, sections, list, control])

  return (
    <div className="contacts-pane">
      <ConversationsHeader
        labels={contactLabels}
        searchQuery={searchText}
        onSearchChange={control.changeSearch}
        onSearchSubmit={control.submitSearch}
        onSearchCancel={control.endSearch}
        createDisabled={false}
        onCreate={onCreateContact}
      />
      <div className="contacts-heading">
        <AppText as="h2">{title}</AppText>
        {!isSearching && (
          <IconButton
            label={contactLabels.sort}
            icon={shellAsset('contactSort')}
            aria-haspopup="menu"
            aria-expanded={sortTrigger !== undefined}
            onClick={({ currentTarget }) => setSortTrigger(sortTrigger ? undefined : currentTarget)}
          />
        )}
      </div>
      <div className="contacts-body">
        {/* biome-ignore lint/a11y/useSemanticElements: it is a place to scroll in, not a form's part */}
        <div
          ref={area}
          role="group"
          aria-label={title}
          aria-busy={sections.status === 'loading'}
          className="contacts-scroll"
          data-sort={sort}
          data-indexed={letters.length > 0}
          onScroll={rail.follow}
          onKeyDown={(event) => stepByArrows(event)}
        >
          {sections.status === 'loading' && (
            <p role="status">{waitingText(contactLabels.loading)}</p>
          )}
          {sections.status === 'failed' && (
            <button type="button" className="contacts-retry" onClick={control.refresh}>
              {contactLabels.failed}
            </button>
          )}
          {shown.map(({ index, rows }) => (
            <section key={index ?? ''} aria-label={index ?? undefined}>
              {letters.length > 0 && (
                <p data-letter={index} aria-hidden>
                  {index}
                </p>
              )}
              {rows.map((row) => (
                <ContactRow
                  key={row.id}
                  {...drawn(row)}
                  query={query}
                  selected={row.id === selected?.id}
                  isTabStop={row.id === tabStop}
                  onSelect={onSelect}
                  onFocus={setFocusedId}
                />
              ))}
            </section>
          ))}
          {isWithoutResult && (
            <div role="status" className="contacts-without-result">
              <Picture {...shellAsset('contactSearchEmpty')} width={120} height={120} />
              <AppText as="p">{contactLabels.searchEmpty}</AppText>
            </div>
          )}
        </div>
        {letters.length > 0 && (
          <ContactIndexBar
            letters={letters}
            label={contactLabels.byName}
            current={rail.letter}
            onJump={rail.jumpToGroup}
          />
        )}
      </div>
      {!isWithoutResult && (sections.status === 'ready' || total > 0) && (
        <p className="contacts-count">{contactLabels.count(total)}</p>
      )}
      {sortTrigger && !isSearching && (
        <ContactSortMenu
          trigger={sortTrigger}
          sort={sort}
          onSortChange={(next) => {
            // Goes to the top at once, without waiting for the list to carry the new order; the
            // layout effect does it again when it does.
            area.current?.scrollTo(0, 0)
            control.sort(next)
          }}
          onClose={() => setSortTrigger(undefined)}
        />
      )}
    </div>
  )
})

/** What a row is drawn from. Each value is the same as long as it looks the same. */
const drawn = ({ id, title, avatarUrl, match, presence }: ContactListRow) => ({
  id,
  title,
  avatarUrl,
  matchField: match?.field,
  matchValue: match?.value,
  presence: contactLabels.presence(presence),
  online: isOnline(presence),
})
