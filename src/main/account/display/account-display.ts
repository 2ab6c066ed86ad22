import type { AccountContacts } from '../contacts/index.ts'
import type { AccountPart, PartPorts } from '../pipeline/index.ts'
import type { AccountProfile } from '../profile/index.ts'
import { type ConversationDisplayPorts, createConversationDisplay } from './conversation-display.ts'

/** Shows people as they present themselves, and as the account calls them. */
export function createAccountDisplay(
  { core, data, systemLifecycle }: Pick<PartPorts, 'core' | 'data' | 'systemLifecycle'>,
  { contacts, service }: Pick<AccountContacts, 'contacts' | 'service'>,
  { myProfile }: Pick<AccountProfile, 'myProfile'>,
  files: ConversationDisplayPorts['files'],
): AccountPart {
  const display = createConversationDisplay({
    core,
    data,
    contacts,
    service,
    files,
    myProfile,
    systemLifecycle,
  })
  data.install({ display })
  return { close: display.close }
}
