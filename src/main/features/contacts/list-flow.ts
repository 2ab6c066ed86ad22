import { isDeepStrictEqual } from 'node:util'
import type { ContactListCommand, ContactListSnapshot } from '../../../bridge/contacts/index.ts'
import type { DesktopSession, FlowSnapshot } from '../../../bridge/index.ts'
import type { DesktopStorage } from '../../desktop/storage/index.ts'
import {
  createReceipts,
  type FormFlow,
  type FormHandle,
  type WindowController,
} from '../../ipc/index.ts'
import { LIST_FAILURES, reportingCodeOf } from './failures.ts'
import { whileInForeground } from './foreground.ts'
import type { ContactListData } from './list-data.ts'

type Sort = ContactListSnapshot['sort']
type Preferences = Pick<DesktopStorage['preferences'], 'getString' | 'setString'>

/** All accounts of the installation share it. */
const SORT_KEY = 'ui.contact_sort.v1'

export const savedSort = async (preferences: Preferences): Promise<Sort> =>
  (await preferences.getString(SORT_KEY)) === 'name' ? 'name' : 'last-seen'

export interface ContactListOptions {
  readonly session: DesktopSession
  readonly data: ContactListData
  readonly preferences: Preferences
  readonly sort: Sort
  readonly window: Pick<WindowController, 'subscribe'>
  readonly handle: FormHandle
}

const codeOf = reportingCodeOf(LIST_FAILURES)

/** The contacts as one window lists them. Each snapshot is made when it is asked for. */
export function createList(options: ContactListOptions): FormFlow<ContactListCommand> {
  const { session, data, preferences, window, handle } = options
  let { sort } = options
  let query = ''
  let revision = 0
  let shown: ContactListSnapshot | undefined
  let close = () => {}
  const receipts = createReceipts({ codeOf })

  const read = () => data.snapshot(sort, query)

  function snapshot(next = read()): FlowSnapshot<ContactListSnapshot> {
    handle.assertForm()
    shown = next
    return { session, revision: ++revision, data: next }
  }

  function publish(next?: ContactListSnapshot): void {
    if (revision === 0) return // nobody has looked yet
    try {
      handle.emit({ kind: 'snapshot', snapshot: snapshot(next) })
    } catch (error) {
      shown = undefined
      handle.emit({ kind: 'error', error: { code: codeOf(error) } })
    }
  }

  /** Most of what happens to an account changes nothing here, and a long list is slow to send. */
  function publishChanges(): void {
    const next = read()
    if (!isDeepStrictEqual(next, shown)) publish(next)
  }

  function search(written: string): void {
    const next = written.trim()
    if (next !== query) {
      query = next
      data.queryChanged()
    }
    publish()
  }

  async function perform(command: ContactListCommand): Promise<void> {
    switch (command.action) {
      case 'search':
        return search(command.query)
      case 'clear-search':
        return search('')
      case 'refresh':
        return data.refresh()
      case 'set-sort':
        await preferences.setString(SORT_KEY, command.sort)
        sort = command.sort
        publish()
        break
      default:
        command satisfies never
    }
  }

  return {
    snapshot: () => snapshot(),

    start() {
      close = whileInForeground(window, () => {
        const release = data.subscribe(publishChanges, () => query)
        publish()
        return release
      })
    },

    execute: (requestId, command) =>
      receipts(requestId, command, async () => {
        handle.assertForm()
        await perform(command)
        handle.assertForm()
        return undefined
      }),

    close: () => close(),
  }
}
