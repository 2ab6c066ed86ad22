import type { AppCore } from '@quorl/app-core/api'
import type { DesktopSession } from '../../../bridge/index.ts'
import type { FindData } from '../../account/data/index.ts'
import type { DesktopOwner } from '../../account/owner/index.ts'
import type { DesktopStorage } from '../../desktop/storage/index.ts'
import type { DesktopWindow, WindowFeature } from '../../ipc/index.ts'
import type { GroupPeople } from './person-source.ts'
import {
  createContactBannerServer,
  createContactListServer,
  createContactLookupServer,
  createContactProfileServer,
} from './servers.ts'
import { createContactViews } from './views.ts'

export interface ContactsPorts {
  readonly owner: DesktopOwner<AppCore>
  readonly findData: FindData
  readonly storage: Pick<DesktopStorage, 'preferences'>
  copyText(text: string): Promise<void>
  /** Without it, nobody is reached through a group. */
  groupPeople?(window: DesktopWindow, session: DesktopSession): GroupPeople
}

/** The people that the account knows, those whom it looks for, and those who write to it. */
export function createContactsFeature(ports: ContactsPorts): WindowFeature {
  const { owner, findData, storage, copyText, groupPeople } = ports
  const viewsOf = createContactViews(owner, findData)

  return (window) => {
    const shared = { owner, window: window.controller, viewsOf }
    const lookup = createContactLookupServer(shared)
    return {
      'contact-list': createContactListServer(shared, storage.preferences),
      'contact-banner': createContactBannerServer(shared),
      'contact-lookup': lookup,
      'contact-profile': createContactProfileServer({
        ...shared,
        copyText,
        resolveLookup: lookup.resolve,
        groupPeople: (session) => groupPeople?.(window, session),
      }),
    }
  }
}
