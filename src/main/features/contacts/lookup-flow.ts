import { randomUUID } from 'node:crypto'
import { hasCode } from '@quorl/app-core/lib'
import {
  CONTACT_LOOKUP_MIN_LENGTH,
  type ContactLookupCommand,
  type ContactLookupReceipt,
  type ContactLookupSnapshot,
  type ContactLookupState,
  contactLookupKeyword,
} from '../../../bridge/contacts/index.ts'
import type { BridgeResult, DesktopSession } from '../../../bridge/index.ts'
import {
  createFlowState,
  createReceipts,
  type FormFlow,
  type FormHandle,
  failure,
} from '../../ipc/index.ts'
import { LOOKUP_FAILURES, reportingCodeOf } from './failures.ts'
import type { ContactLookupData, FoundPerson } from './lookup-data.ts'
import type { ProfileAccess } from './profile-data.ts'

export interface ContactLookupOptions {
  readonly session: DesktopSession
  readonly data: ContactLookupData
  readonly handle: FormHandle
  profileOf(found: FoundPerson): ProfileAccess
}

export interface ContactLookupFlow extends FormFlow<ContactLookupCommand> {
  /** The profile of somebody who is shown, who then stays as they are there. */
  resolve(resultId: string): ProfileAccess | undefined
}

const codeOf = reportingCodeOf(LOOKUP_FAILURES)

/** Looks up one keyword at a time. Whatever comes of an earlier one is not shown any more. */
export function createContactLookup(options: ContactLookupOptions): ContactLookupFlow {
  const { session, data, handle, profileOf } = options
  const flow = createFlowState<ContactLookupSnapshot>(
    session,
    { state: { status: 'idle' } },
    handle.emit,
  )
  const show = (state: ContactLookupState) => flow.publish({ state })
  const receipts = createReceipts({ codeOf })
  let shown: ReadonlyMap<string, FoundPerson> = new Map()
  let generation = 0
  let releaseResults = () => {}

  function endSearch(): void {
    generation++
    releaseResults()
    releaseResults = () => {}
  }
  flow.onClose(endSearch)

  async function search(query: string): Promise<void> {
    const mine = generation
    try {
      const found = await data.search(query)
      if (mine !== generation) return
      const ids = new Map(found.map(({ did }) => [did, randomUUID()]))
      releaseResults = data.watchResults(found, (rows) => {
        shown = new Map(rows.map((row) => [ids.get(row.did) ?? '', row]))
        const results = [...shown].map(([id, { avatarRef, ...row }]) => ({ id, ...row }))
        show({ status: 'ready', query, results })
      })
    } catch (error) {
      if (mine !== generation) return
      show({ status: 'failed', query, error: { code: codeOf(error) } })
    }
  }

  function lookUp(query: string, requestId: string) {
    const { state } = flow.data
    if (state.status === 'searching' && state.query === query) return failure('ERR_BUSY')
    endSearch()
    shown = new Map()
    const missing = CONTACT_LOOKUP_MIN_LENGTH - query.length
    if (query === '') show({ status: 'idle' })
    else if (missing > 0) show({ status: 'too-short', query, missing })
    else {
      show({ status: 'searching', query, requestId })
      void search(query)
    }
  }

  function select(requestId: string, resultId: string): BridgeResult<ContactLookupReceipt> {
    const row = shown.get(resultId)
    if (!row) return failure('ERR_CONTACT_NOT_FOUND')
    const access = profileOf(row)
    const accepted = { outcome: 'accepted', requestId } as const
    try {
      const { relation, title: name, avatarUrl } = access.read()
      if (relation !== 'contact') return { ok: true, value: accepted }
      const opened = { conversationId: access.openChat(), name, avatarUrl }
      return { ok: true, value: { ...accepted, opened } }
    } catch (error) {
      if (hasCode(error, 'ERR_FORBIDDEN')) return failure('ERR_FORBIDDEN') // blocked by now
      throw error
    }
  }

  return {
    snapshot: flow.snapshot,
    start() {},
    close: flow.close,

    execute: (requestId, command) =>
      receipts(requestId, command, () => {
        handle.assertForm()
        const { state } = flow.data
        switch (command.action) {
          case 'submit':
            return lookUp(contactLookupKeyword(command.query), requestId)
          case 'clear':
            return lookUp('', requestId)
          case 'retry':
            if (state.status !== 'failed') return failure('ERR_INVALID_STATE')
            return lookUp(state.query, requestId)
          case 'select-result':
            return select(requestId, command.resultId)
          default:
            command satisfies never
        }
      }),

    resolve(resultId) {
      const row = shown.get(resultId)
      if (!row) return undefined
      endSearch()
      return profileOf(row)
    },
  }
}
