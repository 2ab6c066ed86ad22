import type { ContactProfile } from '../../bridge/contacts/index.ts'
import { createToasts } from '../product-ui/index.ts'
import { createStore } from '../state/index.ts'
import type { OpenWorkspace } from '../workspace/index.ts'
import { contactOf, createContactList } from './contact-list.ts'

interface ContactsTabView {
  /** Somebody new is being looked up. Once a stranger is chosen, the profile takes the dialog's place. */
  readonly lookup?: { readonly key: string; readonly resultId?: string }
  /** The contact who was shown has been removed. */
  readonly removed: boolean
}

type Person = Pick<ContactProfile, 'title' | 'avatarUrl'>

export type ContactsTab = ReturnType<typeof createContactsTab>

/** Where the user is among the contacts. */
export function createContactsTab(workspace: OpenWorkspace) {
  const { bridge, session, onError } = workspace
  const view = createStore<ContactsTabView>({ removed: false })
  const toasts = createToasts()
  let wasShown = false
  const list = createContactList({
    api: bridge.desktopContacts.list,
    session,
    restoresSelection: () => view.get().lookup?.resultId === undefined,
    onError,
    onInvalidated: leave,
  })

  function closeLookup(): void {
    view.update({ lookup: undefined })
    list.revealed()
  }

  function leave(): void {
    closeLookup()
    toasts.clear()
    workspace.showTab('conversations')
  }

  function followTab(): void {
    const isShown = workspace.view.get().tab === 'contacts'
    if (isShown === wasShown) return
    wasShown = isShown
    list.setActive(isShown)
    if (isShown) return
    closeLookup()
    toasts.clear()
  }

  /** Somebody who was looked up and added is shown as a contact as soon as the list has them. */
  function followList(): void {
    const { revealId, list: shown } = list.view.get()
    if (!view.get().lookup?.resultId || !revealId || !contactOf(shown, revealId)) return
    view.update({ lookup: undefined })
    list.select(revealId)
  }

  const unfollow = [workspace.view.subscribe(followTab), list.view.subscribe(followList)]

  return {
    view,
    list,
    toasts,
    closeLookup,

    openLookup(): void {
      list.revealed()
      toasts.clear()
      view.update({ lookup: { key: crypto.randomUUID() } })
    },

    select(id: string): void {
      closeLookup()
      view.update({ removed: false })
      toasts.clear()
      list.select(id)
    },

    showResult(resultId: string): void {
      const { lookup } = view.get()
      if (!lookup) return
      list.select()
      view.update({ removed: false, lookup: { ...lookup, resultId } })
      workspace.showTab('contacts')
    },

    /** Under the name of whoever it is with, until the list of conversations has one. */
    openChat(conversationId: string, person?: Person): void {
      const { list: shown, selected } = list.view.get()
      const { title, avatarUrl } = person ?? contactOf(shown, selected?.id) ?? {}
      workspace.select(conversationId, title === undefined ? undefined : { name: title, avatarUrl })
      leave()
    },

    /** The profile that was shown is no more, because its contact was removed or for other reasons. */
    loseProfile(removed = false): void {
      closeLookup()
      list.select()
      if (removed) view.update({ removed })
      else toasts.clear()
    },

    close(): void {
      for (const end of unfollow) end()
      list.close()
    },
  }
}
