/*
 * Tests the logic of the contacts tab without drawing it, on a real workspace over a fake bridge.
 * `openTab` makes both, shows the tab and waits for three rows; tests then call the tab's methods
 * and read its stores. The bridge's log tells which commands went out and in what order. Replacing
 * the fake's people stands for a change that comes from outside.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import type { ErrorCode } from '../../bridge/index.ts'
import { WORKSPACE } from '../start/features.ts'
import { createFakeBridge } from '../testing/fake-bridge.ts'
import { fakePeople } from '../testing/fake-contacts.ts'
import { openWorkspace } from '../workspace/open-workspace.ts'
import { profileIdOf } from './contact-list.ts'
import { createContactsTab } from './contacts-tab.ts'

const session = { account: 'did:vq:alice', generation: 1 }
const people = fakePeople(3)
/**
 * In the list these are "A 0", "I 1" and "R 2", so a search for "R" finds sue alone.
 */
const [ann, ida, sue] = people.map(({ did }) => did) as [string, string, string]

/** The tab of somebody with three contacts. */
async function openTab() {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  onTestFinished(() => warn.mockRestore())
  const { bridge, contacts } = createFakeBridge(session)
  contacts.setPeople(people)
  // Without parts the workspace sets up no contacts tab of its own beside the one under test.
  const make = { ...WORKSPACE, parts: [] }
  const workspace = openWorkspace({ bridge, session, locale: 'en', make })
  const tab = createContactsTab(workspace)
  onTestFinished(tab.close)
  // Empty unless the list is ready, so `shows` cannot pass on rows left over from before a reload.
  const names = () => {
    const { sections } = tab.list.view.get().list
    const shown = sections.status === 'ready' ? sections.value : []
    return shown.flatMap(({ rows }) => rows.map(({ title }) => title))
  }
  const shows = (...expected: string[]) => vi.waitFor(() => expect(names()).toEqual(expected))
  const search = (text: string) => {
    tab.list.changeSearch(text)
    tab.list.submitSearch()
  }
  workspace.showTab('contacts')
  await shows('A 0', 'I 1', 'R 2')
  return {
    ...tab,
    workspace,
    contacts,
    shows,
    names,
    search,
    selected: () => tab.list.view.get().selected?.id,
    profile: () => profileIdOf(tab.list.view.get()),
  }
}

it('puts everything back when the tab is left during a search, and has one list at a time', async () => {
  const { workspace, contacts, shows, names, search, select, selected } = await openTab()
  select(ann)
  search('R')
  await shows('R 2')
  select(sue)

  workspace.showTab('conversations')
  // Read with no waiting in between: leaving the tab has to bring back the rows and ann, who was
  // selected before the search, in the same step. Sue was chosen during the search and is given
  // up.
  expect([names(), selected()]).toEqual([['A 0', 'I 1', 'R 2'], ann])
  workspace.showTab('contacts')
  // The first list is closed before the second is opened, and the search is cleared before that.
  await vi.waitFor(() =>
    expect(contacts.log).toEqual([
      'open list',
      'search',
      'clear-search',
      'close list',
      'open list',
    ]),
  )
})

it('sends what was asked for while the list was still opening', async () => {
  const { workspace, contacts, list, search } = await openTab()
  // Leaving and coming back opens the list anew. The sort and the search are asked for before it
  // has answered, and still have to go out after it, in that order.
  workspace.showTab('conversations')
  workspace.showTab('contacts')
  list.sort('name')
  search('R')
  await vi.waitFor(() =>
    expect(contacts.log.slice(-3)).toEqual(['open list', 'set-sort', 'search']),
  )
})

it('keeps somebody selected whom a search leaves out, but not whom the list has lost', async () => {
  const { contacts, list, shows, search, select, selected, profile } = await openTab()
  select(ann)
  search('R')
  await shows('R 2')
  // Ann stays selected, but has no profile while the results leave her out.
  expect([selected(), profile()]).toEqual([ann, undefined])
  list.endSearch()
  await shows('A 0', 'I 1', 'R 2')
  expect(profile()).toBe(ann)

  // An editor open on ann holds her profile even though the list has lost her. Once it is let go,
  // the next list without her ends the selection.
  list.retainEditor(ann, true)
  contacts.setPeople(people.slice(1))
  expect(profile()).toBe(ann)
  list.retainEditor(ann, false)
  contacts.setPeople(people.slice(1))
  expect(selected()).toBeUndefined()
})

it('shows whom the user has just added, even if a search leaves them out', async () => {
  const { contacts, list, view, shows, search, openLookup, showResult, profile } = await openTab()
  // Takes ann out of the contacts, so that she can be looked up as a stranger.
  contacts.setPeople(people.slice(1))
  search('R')
  await shows('R 2')
  openLookup()
  showResult(ann)
  // Revealing ends the search, which brings both rows back. Ann is not among them yet, so the
  // lookup has to stay.
  list.reveal(ann)
  await shows('I 1', 'R 2')
  expect(view.get().lookup?.resultId).toBe(ann)

  // The list now has ann, and she passes from the lookup to the selection in one step.
  contacts.setPeople(people)
  expect([view.get().lookup, profile()]).toEqual([undefined, ann])
})

it('selects nobody beside somebody who was looked up when a search ends', async () => {
  const { list, shows, search, select, openLookup, showResult, selected } = await openTab()
  select(ann)
  search('R')
  await shows('R 2')
  openLookup()
  showResult('stranger')
  // The end of a search normally brings back the earlier selection, here ann. That must not happen
  // while the stranger's profile is shown.
  list.endSearch()
  await shows('A 0', 'I 1', 'R 2')
  expect(selected()).toBeUndefined()
})

it('opens a chat under the name that the person has here', async () => {
  const { workspace, select, openChat } = await openTab()
  select(ida)
  // No person is passed, so the name comes from the selected row. The workspace keeps it under
  // `unlisted`.
  openChat('new')
  const { tab, unlisted } = workspace.view.get()
  expect([tab, unlisted?.name]).toEqual(['conversations', 'I 1'])
})

it.each<[ErrorCode, string, 'failed' | 'loading']>([
  ['ERR_CONTACTS_LOAD', 'contacts', 'failed'],
  ['ERR_STALE_SESSION', 'conversations', 'loading'],
])('leaves the tab only with its session: %s', async (code, tab, status) => {
  const { bridge } = createFakeBridge(session)
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  onTestFinished(() => warn.mockRestore())
  const { list } = bridge.desktopContacts
  // Fails the first opening alone; later calls reach the fake list.
  const failing = vi.fn(list).mockResolvedValueOnce({ ok: false, error: { code } })
  const desktopContacts = { ...bridge.desktopContacts, list: failing }
  const workspace = openWorkspace({
    bridge: { ...bridge, desktopContacts },
    session,
    locale: 'en',
    make: { ...WORKSPACE, parts: [] },
  })
  const contacts = createContactsTab(workspace)
  onTestFinished(contacts.close)
  const now = () => [workspace.view.get().tab, contacts.list.view.get().list.sections.status]

  workspace.showTab('contacts')
  await vi.waitFor(() => expect(now()).toEqual([tab, status]))
  // After a failed load the tab is still shown and this changes nothing, so `refresh` has to do
  // the work. After a stale session it is what leads back to the contacts.
  workspace.showTab('contacts')
  contacts.list.refresh()
  await vi.waitFor(() => expect(now()).toEqual(['contacts', 'ready']))
})
