/*
 * Opens the four contact views, each over a transport and with an error code of its own. A call
 * opens a flow through the handle client and answers with that flow's operations, joined with
 * fields that tell what it was opened for. A failed opening is passed on as a result.
 */
import type { ContactHandle, ContactsClients } from '../contacts.ts'
import type { ErrorCode } from '../errors.ts'
import type { BridgeResult, DesktopSession } from '../records.ts'
import { createHandleClient } from './handle.ts'
import type { Transport } from './transport.ts'

function contactOpener(transport: Transport, code: ErrorCode) {
  const openHandle = createHandleClient(transport, code)

  // `Named` is inferred from the second argument, so the result's type keeps exactly the fields
  // that were handed in.
  return async <Command, Named>(
    input: { readonly session: DesktopSession },
    named: Named,
  ): Promise<BridgeResult<ContactHandle<Command> & Named>> => {
    const opened = await openHandle<unknown, Command>(input.session, { input })
    // The handle is spread last, so its operations win over a field of the same name.
    return opened.ok ? { ok: true, value: { ...named, ...opened.value.handle } } : opened
  }
}

export function createContactsClients(
  open: (view: keyof ContactsClients) => Transport,
): ContactsClients {
  const list = contactOpener(open('list'), 'ERR_CONTACTS_LOAD')
  const banner = contactOpener(open('banner'), 'ERR_CONTACT_BANNER_LOAD')
  const lookup = contactOpener(open('lookup'), 'ERR_CONTACT_LOOKUP')
  const profile = contactOpener(open('profile'), 'ERR_CONTACT_PROFILE_LOAD')

  return {
    list: (input) => list(input, input),
    // The input stays whole under `scope` here, whereas the other three lay its fields beside the
    // operations.
    banner: (input) => banner(input, { scope: input }),
    lookup: (input) => lookup(input, input),
    profile: (input) => profile(input, input),
  }
}
