import type {
  ContactListCommand,
  ContactListRow,
  ContactListSnapshot,
  ContactsClients,
} from '../../bridge/contacts/index.ts'
import type { DesktopSession, ErrorCode } from '../../bridge/index.ts'
import { createStore, isSessionOver, latest, openFlow } from '../state/index.ts'

export interface ContactListView {
  readonly list: ContactListSnapshot
  /** What stands in the search box. It is searched for at Enter. */
  readonly searchText: string
  readonly selected?: { readonly id: string; readonly isEditing: boolean }
  /** Comes into sight as soon as the list has it. */
  readonly revealId?: string
}

interface ContactListOptions {
  api: ContactsClients['list']
  session: DesktopSession
  /** Whether the contact selected before a search is selected again after it. */
  restoresSelection: () => boolean
  onError: (code: ErrorCode) => void
  /** The session is over. */
  onInvalidated: () => void
}

interface OpenList {
  send(command: ContactListCommand): void
  leave(): void
}

const LOADING: ContactListSnapshot = {
  sort: 'last-seen',
  query: '',
  sections: { status: 'loading' },
  total: 0,
}

export const contactOf = (
  { sections }: ContactListSnapshot,
  id: string | undefined,
): ContactListRow | undefined =>
  latest(sections)
    ?.flatMap(({ rows }) => rows)
    .find((row) => row.id === id)

/** Whose profile is shown: a contact that a search leaves out has none, unless it is being edited. */
export function profileIdOf({ list, selected }: ContactListView): string | undefined {
  return selected?.isEditing ? selected.id : contactOf(list, selected?.id)?.id
}

export type ContactList = ReturnType<typeof createContactList>

/** The list of contacts and who is selected in it. It is open while its tab is shown. */
export function createContactList({
  api,
  session,
  restoresSelection,
  onError,
  onInvalidated,
}: ContactListOptions) {
  const view = createStore<ContactListView>({ list: LOADING, searchText: '' })
  /** The last one without a search: it is there at once when the user comes back. */
  let fullList = LOADING
  let isActive = false
  let opened: OpenList | undefined
  let closing: Promise<unknown> = Promise.resolve()
  /** Who was selected before the search, and what was shown when its end was asked for. */
  let beforeSearch: { id?: string; endedAt?: ContactListSnapshot } | undefined

  function selectionFor(list: ContactListSnapshot): ContactListView['selected'] {
    const { selected } = view.get()
    if (list.query !== '' || list.sections.status !== 'ready') return selected
    if (beforeSearch?.endedAt && beforeSearch.endedAt !== list) {
      const { id } = beforeSearch
      beforeSearch = undefined
      if (restoresSelection())
        return id && contactOf(list, id) ? { id, isEditing: false } : undefined
    }
    return selected?.isEditing || contactOf(list, selected?.id) ? selected : undefined
  }

  function show(list: ContactListSnapshot): void {
    if (list.query === '') fullList = list
    view.update({ list, selected: selectionFor(list) })
  }

  function open(): OpenList {
    const before = closing
    const flow = openFlow({
      async open() {
        await before // the window has one list at a time
        return api({ session })
      },
      session,
      receive: (list) => {
        if (opened === opening) show(list)
      },
      refused: (code) => {
        if (opened === opening) onError(code)
      },
      ended(code) {
        if (opened !== opening) return
        opened = undefined
        if (!code || isSessionOver(code)) {
          fullList = LOADING
          beforeSearch = undefined
          view.update({ list: LOADING, searchText: '', selected: undefined, revealId: undefined })
          onInvalidated()
          return
        }
        console.warn('[workspace-contacts] list_failed', { code })
        endSearch()
        view.update({ list: { ...LOADING, sections: { status: 'failed', error: { code } } } })
      },
    })
    let last: Promise<unknown> = flow.reopen()

    /** Commands wait for the list to open, and each for the one before it. */
    function send(command: ContactListCommand): void {
      const sent = last.then(() => flow.send(command))
      if (command.action !== 'refresh') last = sent // it may take as long as the network
    }

    const opening: OpenList = {
      send,
      leave(): void {
        closing = last.then(flow.close)
      },
    }
    return opening
  }

  function endSearch(): void {
    view.update({ searchText: '' })
    if (!beforeSearch || beforeSearch.endedAt) return
    beforeSearch = { ...beforeSearch, endedAt: view.get().list }
    opened?.send({ action: 'clear-search' })
  }

  function leave(): void {
    endSearch()
    opened?.leave()
    opened = undefined
    show(fullList)
  }

  return {
    view,

    setActive(active: boolean): void {
      if (active === isActive) return
      isActive = active
      if (active) opened = open()
      else leave()
    },

    sort: (sort: ContactListSnapshot['sort']) => opened?.send({ action: 'set-sort', sort }),

    refresh(): void {
      if (opened) opened.send({ action: 'refresh' })
      else if (isActive) {
        show(fullList)
        opened = open()
      }
    },

    changeSearch: (searchText: string) => view.update({ searchText }),
    submitSearch(): void {
      const { searchText, selected } = view.get()
      const query = searchText.trim()
      if (query === '') {
        endSearch()
        return
      }
      beforeSearch = { id: beforeSearch ? beforeSearch.id : selected?.id }
      opened?.send({ action: 'search', query })
    },
    endSearch,

    select(id?: string): void {
      if (id === view.get().selected?.id) return
      view.update({ selected: id === undefined ? undefined : { id, isEditing: false } })
    },

    /** Whoever is being edited stays selected, in the list or not. */
    retainEditor(id: string, isEditing: boolean): void {
      if (view.get().selected?.id === id) view.update({ selected: { id, isEditing } })
    },

    /** Selects somebody who is new in the list, or will be in a moment. */
    reveal(id: string): void {
      view.update({ revealId: id, selected: { id, isEditing: false } })
      if (!beforeSearch) return
      beforeSearch = { ...beforeSearch, id }
      if (!contactOf(view.get().list, id)) endSearch()
    },
    revealed: () => view.update({ revealId: undefined }),

    close(): void {
      opened?.leave()
      opened = undefined
    },
  }
}
