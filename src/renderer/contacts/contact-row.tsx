/*
 * Draws one person of the contact list as a row: avatar, title and at most one second line. When a
 * search has hit another field, that line shows the field's prefix and value with the hit marked,
 * otherwise the presence if there is one. The row keeps no state; clicks and focus go back to the
 * list with the person's id. It is memoised, so the list has to hand it plain values and
 * unchanging callbacks.
 */
import { memo } from 'react'
import type { ContactListRow } from '../../bridge/contacts/index.ts'
import { ListRow, ProfileAvatar } from '../product-ui/index.ts'
import { contactLabels } from './contacts-text.ts'
import { lookupHighlight, SearchHit, splitHighlight } from './highlight.tsx'
import './contact-row.css'

type Field = NonNullable<ContactListRow['match']>['field']

interface ContactRowProps extends Pick<ContactListRow, 'id' | 'title' | 'avatarUrl'> {
  matchField?: Field
  matchValue?: string
  presence?: string
  online: boolean
  /** What is searched for. */
  query: string
  selected: boolean
  /** Whether Tab leads here; the arrow keys lead on. */
  isTabStop: boolean
  /**
   * Takes the id, so that the list can give one and the same function to all rows. A new closure
   * for each row would make `memo` useless.
   */
  onSelect: (id: string) => void
  onFocus: (id: string) => void
}

const PREFIXES: Readonly<Record<Field, string>> = {
  username: '@',
  nickname: `${contactLabels.nickname} · `,
  did: 'DID · ',
}

/** A DID is long, and only what surrounds the hit is of interest. */
const DID_BEFORE = 3
const DID_AFTER = 6

/** Redrawn only when something in it has changed: everybody comes with every state of the list. */
export const ContactRow = memo(function ContactRow({
  id,
  title,
  avatarUrl,
  matchField,
  matchValue = '',
  presence,
  online,
  query,
  selected,
  isTabStop,
  onSelect,
  onFocus,
}: ContactRowProps) {
  // Falsy without a `matchField` or when nothing is split off, and then the presence takes the
  // line. Otherwise it holds the text before the hit, the hit and the text after it.
  const hit = matchField && splitHighlight(matchValue, query)

  return (
    <ListRow
      className="contact-row"
      selected={selected}
      isTabStop={isTabStop}
      data-contact-id={id}
      onClick={() => onSelect(id)}
      onFocus={() => onFocus(id)}
    >
      <ProfileAvatar url={avatarUrl} size={40} />
      <span className="contact-row-lines">
        <span className="contact-row-title" data-lines="one" title={title} dir="auto">
          {lookupHighlight(title, query)}
        </span>
        {hit ? (
          <span
            className="contact-row-line"
            data-lines="one"
            dir={matchField === 'nickname' ? 'auto' : 'ltr'}
          >
            {PREFIXES[matchField]}
            {matchField === 'did' ? cutBefore(hit[0]) : hit[0]}
            <SearchHit>{hit[1]}</SearchHit>
            {matchField === 'did' ? cutAfter(hit[2]) : hit[2]}
          </span>
        ) : (
          presence && (
            <span className="contact-row-line" data-lines="one" data-online={online}>
              {presence}
            </span>
          )
        )}
      </span>
    </ListRow>
  )
})

/**
 * Keeps the end, which touches the hit: searching "ali" in "did:vq:alice" leaves "did:vq:" before
 * it, drawn as "…vq:".
 */
const cutBefore = (text: string) =>
  text.length > DID_BEFORE ? `…${text.slice(-DID_BEFORE)}` : text
/**
 * Keeps the beginning: "1234567" becomes "123456…", while six characters or fewer stay whole.
 */
const cutAfter = (text: string) => (text.length > DID_AFTER ? `${text.slice(0, DID_AFTER)}…` : text)
