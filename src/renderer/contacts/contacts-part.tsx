/*
 * Puts the contacts into the workspace: a column with the list, a main area with a profile or an
 * empty state, and the dialog for looking people up. All three draw from one `ContactsTab`, made
 * once for each workspace, and pass what the user does back to its methods. Choosing a result in
 * the dialog hides it and shows that person in the main area, until they are added, dropped or the
 * tab is left. Closing the part closes the tab, which ends its subscriptions and its list.
 */
import { NotoTypography } from '@quorl/ui-shared/components'
import { DialogToast, WORKSPACE_LOCALE } from '../product-ui/index.ts'
import { useStore } from '../state/index.ts'
import type { CreateWorkspacePart, OpenWorkspace } from '../workspace/index.ts'
import { contactOf, profileIdOf } from './contact-list.ts'
import { ContactsEmptyState } from './contacts-empty-state.tsx'
import { ContactsPane } from './contacts-pane.tsx'
import { type ContactsTab, createContactsTab } from './contacts-tab.ts'
import { contactLabels } from './contacts-text.ts'
import { WorkspaceContactLookup } from './workspace-contact-lookup.tsx'
import { WorkspaceContactProfile } from './workspace-contact-profile.tsx'
import './contacts-part.css'

interface PlaceProps {
  tab: ContactsTab
  workspace: OpenWorkspace
}

/**
 * Follows the workspace just to learn whether its tab is shown. The other props are the same
 * functions and objects each time, so the memoised pane ignores the workspace's other changes.
 */
function ContactsColumn({ tab, workspace }: PlaceProps) {
  const view = useStore(workspace.view)
  return (
    <ContactsPane
      control={tab.list}
      active={view.tab === 'contacts'}
      onSelect={tab.select}
      onCreateContact={tab.openLookup}
    />
  )
}

/** Beside the column: whoever is selected or was just looked up. */
function ContactPlace({ tab, workspace }: PlaceProps) {
  const { lookup, removed } = useStore(tab.view)
  const view = useStore(tab.list.view)
  // Somebody looked up goes before the selected contact wherever both are there.
  const resultId = lookup?.resultId
  const contactId = profileIdOf(view)
  // Undefined when the list holds no row for the selected contact, and then the profile gets no
  // title from here.
  const row = contactOf(view.list, view.selected?.id)

  // With nobody to show there is no profile to carry the toasts, so this branch draws them itself.
  // Otherwise a message about a contact just removed would vanish with the profile.
  if (resultId === undefined && contactId === undefined) {
    return (
      <>
        <ContactsEmptyState
          list={view.list}
          unselectedLabel={removed && !view.selected ? contactLabels.unselected : undefined}
        />
        <NotoTypography>
          <DialogToast toasts={tab.toasts} locale={WORKSPACE_LOCALE} />
        </NotoTypography>
      </>
    )
  }
  // The key makes a new profile for each person instead of reusing the last one's state. Its
  // prefix keeps a contact and a result apart even if both have the same id.
  return (
    <WorkspaceContactProfile
      key={resultId === undefined ? `contact:${contactId}` : `result:${resultId}`}
      api={workspace.bridge.desktopContacts.profile}
      session={workspace.session}
      target={
        resultId === undefined
          ? { kind: 'contact', contactId: contactId ?? '' }
          : { kind: 'lookup-result', resultId }
      }
      title={row?.title}
      toasts={tab.toasts}
      onEditorChange={tab.list.retainEditor}
      onAdded={tab.list.reveal}
      onRemoved={() => tab.loseProfile(true)}
      onOpened={tab.openChat}
      onInvalidated={() => tab.loseProfile()}
    />
  )
}

/**
 * Stays mounted but not visible once a result is chosen, and goes when `lookup` is cleared. Each
 * opening has a key of its own, so the dialog starts afresh.
 */
function ContactLookup({ tab, workspace }: PlaceProps) {
  const { lookup } = useStore(tab.view)
  return (
    lookup && (
      <WorkspaceContactLookup
        key={lookup.key}
        api={workspace.bridge.desktopContacts.lookup}
        session={workspace.session}
        visible={lookup.resultId === undefined}
        onClose={tab.closeLookup}
        onSelect={tab.showResult}
        onOpened={({ conversationId, name, avatarUrl }) =>
          tab.openChat(conversationId, { title: name, avatarUrl })
        }
      />
    )
  )
}

/** The people whom the account knows, and the way to new ones. */
export const contactsPart: CreateWorkspacePart = (workspace) => {
  // Made here and not in a component, so that the selection and the search outlive what is drawn.
  const tab = createContactsTab(workspace)
  const place = { tab, workspace }
  return {
    tabs: {
      contacts: {
        label: contactLabels.title,
        column: () => <ContactsColumn {...place} />,
        // Of profiles the window has one at a time, and a chat may need it.
        main: ({ visible }) =>
          visible && (
            <div className="contact-place">
              <ContactPlace {...place} />
            </div>
          ),
      },
    },
    createKinds: { contact: tab.openLookup },
    overlays: { 'contact-lookup': () => <ContactLookup {...place} /> },
    close: tab.close,
  }
}
