import {
  CONTACT_LOOKUP_MIN_LENGTH,
  type ContactLookupCommand,
  type ContactLookupReceipt,
  type ContactLookupState,
  type ContactsClients,
  contactLookupKeyword,
} from '../../bridge/contacts/index.ts'
import type { DesktopSession } from '../../bridge/index.ts'
import { createStore, isSessionOver, openFlow } from '../state/index.ts'

export interface ContactLookupView {
  readonly text: string
  /** The keyword that was submitted last, as long as it is the one in the box. */
  readonly submitted: string
  readonly lookup: ContactLookupState
}

interface ContactLookupOptions {
  api: ContactsClients['lookup']
  session: DesktopSession
  /** The session is over. */
  onClose: () => void
  /** Somebody was chosen who is no contact. */
  onSelect: (resultId: string) => void
  /** A contact was chosen: their chat is ready. */
  onOpened: (chat: NonNullable<ContactLookupReceipt['opened']>) => void
}

const lookupDebounceMs = 300

/** What is shown: never an answer to another keyword than the one in the box. */
export function lookupDisplay({ text, submitted, lookup }: ContactLookupView): ContactLookupState {
  const query = contactLookupKeyword(text)
  if (query === '') return { status: 'idle' }
  const missing = CONTACT_LOOKUP_MIN_LENGTH - query.length
  if (missing > 0) return { status: 'too-short', query, missing }
  const isAnswer = submitted === query && lookup.status !== 'idle' && lookup.query === query
  return isAnswer ? lookup : { status: 'searching', query, requestId: '' }
}

export type ContactLookup = ReturnType<typeof createContactLookup>

/** Finds people by DID or username. Who was found stays known until this is closed. */
export function createContactLookup({
  api,
  session,
  onClose,
  onSelect,
  onOpened,
}: ContactLookupOptions) {
  const view = createStore<ContactLookupView>({
    text: '',
    submitted: '',
    lookup: { status: 'idle' },
  })
  /** Only the newest command is heard of again. */
  let newest: string | undefined
  let lastQuery = ''
  let pending: ReturnType<typeof setTimeout> | undefined

  const flow = openFlow({
    open: () => api({ session }),
    session,
    receive: ({ state }) => view.update({ lookup: state }),
    refused(code, _, requestId) {
      // Busy means that it is searching for just that.
      if (requestId === newest && code !== 'ERR_BUSY') flow.end(code)
    },
    ended(code) {
      if (!code || isSessionOver(code)) {
        onClose()
        return
      }
      console.warn('[workspace-contact-lookup] lookup_failed', { code })
      const query = contactLookupKeyword(lastQuery)
      view.update({ lookup: { status: 'failed', query, error: { code } } })
    },
  })

  async function send(command: ContactLookupCommand): Promise<ContactLookupReceipt | undefined> {
    const requestId = crypto.randomUUID()
    newest = requestId
    const isLost = command.action === 'retry' && !flow.isOpen()
    await flow.reopen()
    if (requestId !== newest) return undefined
    const receipt = await flow.send(
      isLost ? { action: 'submit', query: lastQuery } : command,
      requestId,
    )
    return requestId === newest ? receipt : undefined
  }

  function hold(): void {
    clearTimeout(pending)
    pending = undefined
  }

  function submit(): void {
    hold()
    const { text } = view.get()
    lastQuery = text
    view.update({ submitted: contactLookupKeyword(text) })
    void send({ action: 'submit', query: text })
  }

  return {
    view,

    type(text: string): void {
      const before = view.get()
      const keyword = contactLookupKeyword(text)
      view.update({ text })
      if (keyword === contactLookupKeyword(before.text)) return
      hold()
      if (before.submitted !== '') {
        lastQuery = ''
        view.update({ submitted: '' })
        void send({ action: 'clear' })
      }
      if (keyword.length >= CONTACT_LOOKUP_MIN_LENGTH) {
        pending = setTimeout(submit, lookupDebounceMs)
      }
    },

    /** Spares the wait after the last key. */
    enter(): void {
      if (pending !== undefined) submit()
    },

    async retry(): Promise<void> {
      if (view.get().lookup.status === 'failed') await send({ action: 'retry' })
    },

    async choose(resultId: string): Promise<void> {
      const receipt = await send({ action: 'select-result', resultId })
      if (!receipt) return
      if (receipt.opened) onOpened(receipt.opened)
      else onSelect(resultId)
    },

    close(): void {
      hold()
      flow.close()
    },
  }
}
