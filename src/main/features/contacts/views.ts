/*
 * Opens the contact data that the list, the lookup, the profiles and the banners draw on, and
 * keeps one set of it per account data. A caller gives a session; `readLocal` supplies the core,
 * the data is found from it, and the views are taken from the weak map or made.
 */
import type { AppCore } from '@quorl/app-core/api'
import type { DesktopSession } from '../../../bridge/index.ts'
import { type AccountData, type FindData, requireData } from '../../account/data/index.ts'
import type { DesktopOwner } from '../../account/owner/index.ts'
import { createContactBannerData } from './banner-data.ts'
import { contactsAccountOf } from './contacts-account.ts'
import { createContactListData } from './list-data.ts'
import { createContactLookupData } from './lookup-data.ts'
import { createContactProfileData } from './profile-data.ts'

function openViews(core: AppCore, data: AccountData) {
  const account = contactsAccountOf(core, data)
  // Held in a constant because the profile data works on the same list.
  const contactList = createContactListData(account)
  return {
    contactList,
    contactLookup: createContactLookupData(account),
    contactProfile: createContactProfileData(account, contactList),
    contactBanner: createContactBannerData(account),

    /** Completes when what is stored here of the timeline and the contacts has been read. */
    async localReady(): Promise<void> {
      await data.ready
      await account.directory.localReady()
    },
  }
}

/** Gives what the windows of a session share. It ends with the account. */
export type FindViews = (session: DesktopSession) => ReturnType<typeof openViews>

export function createContactViews(owner: DesktopOwner<AppCore>, findData: FindData): FindViews {
  const opened = new WeakMap<AccountData, ReturnType<typeof openViews>>()

  return (session) =>
    owner.readLocal(session, (core) => {
      const data = requireData(findData, core, session)
      // Keyed by the data and not by the session, so sessions that lead to the same data share one
      // set of views.
      const views = opened.get(data) ?? openViews(core, data)
      opened.set(data, views)
      return views
    })
}
