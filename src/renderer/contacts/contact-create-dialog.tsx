/*
 * Shows the dialog in which a new contact is looked up. Everything shown comes from the store in
 * `control`: the field writes to it through `type` and `enter`, and `lookupDisplay` turns its view
 * into the one state that the content below is chosen by. Retrying and choosing a row go back to
 * `control` as well, so the dialog holds no search state of its own. Closing is left to the
 * caller.
 */
import { shellAsset } from '@quorl/ui-shared/assets'
import { AppText, PrimaryButton } from '@quorl/ui-shared/components'
import { R } from '@quorl/ui-shared/theme'
import { useRef } from 'react'
import type { ContactLookupState, LookupResult } from '../../bridge/contacts/index.ts'
import { CREATE_BUTTON } from '../conversations/index.ts'
import {
  DesktopDialog,
  Picture,
  ProfileAvatar,
  SearchField,
  stepByArrows,
  WORKSPACE_LOCALE,
  waitingText,
} from '../product-ui/index.ts'
import { useStore } from '../state/index.ts'
import { type ContactLookup, lookupDisplay } from './contact-lookup.ts'
import { contactLabels } from './contacts-text.ts'
import { lookupHighlight } from './highlight.tsx'
import './contact-create-dialog.css'

interface ContactCreateDialogProps {
  control: ContactLookup
  onClose: () => void
}

/** Where somebody new is looked for. */
export function ContactCreateDialog({ control, onClose }: ContactCreateDialogProps) {
  // The field shows `view.text` as it stands in the store, while the content follows the derived
  // state, so the text can already differ from the query whose results are shown.
  const view = useStore(control.view)
  const state = lookupDisplay(view)
  // Wraps the search field so that its input can be found and focused from the retry handler.
  const box = useRef<HTMLDivElement>(null)

  return (
    <DesktopDialog
      title={contactLabels.create}
      closeLabel={contactLabels.close}
      locale={WORKSPACE_LOCALE}
      className="contact-create-dialog"
      initialFocus="input"
      returnFocus={CREATE_BUTTON}
      onClose={onClose}
    >
      <div
        ref={box}
        className="contact-create-search"
        data-waiting={state.status === 'searching' || state.status === 'failed'}
      >
        <SearchField
          label={contactLabels.lookupPlaceholder}
          value={view.text}
          onChangeText={control.type}
          onEnter={control.enter}
        />
      </div>
      <ContactLookupContent
        state={state}
        onRetry={() => {
          box.current?.querySelector('input')?.focus() // the button is about to go
          void control.retry()
        }}
        onSelect={(id) => void control.choose(id)}
      />
    </DesktopDialog>
  )
}

interface ContactLookupContentProps {
  state: ContactLookupState
  onRetry: () => void
  onSelect: (resultId: string) => void
}

function ContactLookupContent({ state, onRetry, onSelect }: ContactLookupContentProps) {
  // An empty result does not stop here but falls through to the hint at the end. The query is the
  // group's key, so another query builds a new element, which starts scrolled to the top; the same
  // query keeps its place.
  if (state.status === 'ready' && state.results.length > 0) {
    return (
      // biome-ignore lint/a11y/useSemanticElements: it is a place to scroll in, not a form's part
      <div
        key={state.query}
        role="group"
        aria-label={contactLabels.searchResults}
        className="contact-lookup-results"
        onKeyDown={(event) => stepByArrows(event)}
      >
        {state.results.map((row) => (
          <ContactLookupRow key={row.id} row={row} query={state.query} onSelect={onSelect} />
        ))}
      </div>
    )
  }
  if (state.status === 'idle') {
    return (
      <div className="contact-lookup-hint">
        <Picture {...shellAsset('contactCreateIllustration')} width={160} height={160} />
        <AppText as="p">{contactLabels.lookupPrompt}</AppText>
      </div>
    )
  }
  // Shared by the remaining states: too short, searching, failed, and ready without results. Only
  // the last has a picture and only a failure has a button.
  return (
    <div className="contact-lookup-hint">
      {state.status === 'ready' && (
        <Picture {...shellAsset('contactLookupEmpty')} width={160} height={160} />
      )}
      <p role="status">{statusText(state)}</p>
      {state.status === 'failed' && (
        <PrimaryButton
          label={contactLabels.retry}
          height={36}
          radius={R.sm}
          fontSize={14}
          onPress={onRetry}
        />
      )}
    </div>
  )
}

/**
 * `ready` needs no check of its own: it gets here only without results, so it is what remains once
 * the others are ruled out.
 */
function statusText(state: Exclude<ContactLookupState, { status: 'idle' }>) {
  if (state.status === 'too-short') return contactLabels.lookupTooShort(state.missing)
  if (state.status === 'searching') return waitingText(contactLabels.lookupSearching)
  return state.status === 'failed' ? contactLabels.lookupFailed : contactLabels.searchEmpty
}

interface ContactLookupRowProps {
  row: LookupResult
  query: string
  onSelect: (resultId: string) => void
}

const ContactLookupRow = ({ row, query, onSelect }: ContactLookupRowProps) => (
  <button type="button" className="contact-lookup-row" onClick={() => onSelect(row.id)}>
    <ProfileAvatar url={row.avatarUrl} size={44} />
    {row.profiled ? (
      <span>
        {row.username && (
          <bdi className="contact-lookup-name">
            @{lookupHighlight(row.username.replace(/^@/, ''), query)}
          </bdi>
        )}
        {row.nickname && <bdi>{row.nickname}</bdi>}
        <bdo dir="ltr">{lookupHighlight(row.did, query)}</bdo>
      </span>
    ) : (
      <span>
        <bdo dir="ltr" className="contact-lookup-name">
          {row.did}
        </bdo>
        <span>{contactLabels.lookupByDid}</span>
      </span>
    )}
  </button>
)
