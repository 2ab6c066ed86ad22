import { createHandleClient } from '../clients/handle.ts'
import type { Transport } from '../clients/transport.ts'
import type { BridgeWorld } from '../clients/world.ts'
import type { ErrorCode } from '../contract/errors.ts'
import type { BridgeResult, DesktopSession } from '../contract/records.ts'
import type { ContactHandle, ContactsClients } from './contacts.ts'

function contactOpener(transport: Transport, code: ErrorCode) {
  const openHandle = createHandleClient(transport, code)

  return async <Command, Named>(
    input: { readonly session: DesktopSession },
    named: Named,
  ): Promise<BridgeResult<ContactHandle<Command> & Named>> => {
    const opened = await openHandle<unknown, Command>(input.session, { input })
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
    banner: (input) => banner(input, { scope: input }),
    lookup: (input) => lookup(input, input),
    profile: (input) => profile(input, input),
  }
}

export const exposeContacts = ({ open }: BridgeWorld) => ({
  desktopContacts: createContactsClients((view) => open(`contact-${view}`)),
})
