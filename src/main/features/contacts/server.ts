/*
 * Gives each window four form servers: for looking people up, for the contact list, for the banner
 * in a conversation and for a profile. To open a form, the server finds the views of the session,
 * waits for stored data where the form depends on it, and hands the matching data to a flow. The
 * views are made once per account data and shared by all windows, while the servers belong to one
 * window. The profile server also searches the open forms of the lookup server, so the two must
 * come from the same window.
 */
import type { AppCore } from '@quorl/app-core/api'
import {
  parseContactBannerRequest,
  parseContactListRequest,
  parseContactLookupRequest,
  parseContactProfileRequest,
} from '../../../bridge/contacts/index.ts'
import { type DesktopSession, sameSession } from '../../../bridge/index.ts'
import { type ConversationData, dataOf, type FindData } from '../../account/data/index.ts'
import type { DesktopOwner } from '../../account/owner/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { DesktopStorage } from '../../desktop/storage/index.ts'
import { createFormServer, type DesktopWindow, type WindowFeature } from '../../ipc/index.ts'
import { createContactBannerData } from './banner-data.ts'
import { createContactBanner } from './banner-flow.ts'
import { contactsAccountOf } from './contacts-account.ts'
import { BANNER_FAILURES, LIST_FAILURES, LOOKUP_FAILURES, PROFILE_FAILURES } from './failures.ts'
import { createContactListData } from './list-data.ts'
import { createList, savedSort } from './list-flow.ts'
import { createContactLookupData } from './lookup-data.ts'
import { createContactLookup } from './lookup-flow.ts'
import type { GroupPeople } from './person-source.ts'
import { createContactProfileData } from './profile-data.ts'
import { profileFlow } from './profile-flow.ts'

export interface ContactsPorts {
  readonly owner: DesktopOwner<AppCore>
  readonly findData: FindData
  readonly storage: Pick<DesktopStorage, 'preferences'>
  copyText(text: string): Promise<void>
  /** Without it, nobody is reached through a group. */
  groupPeople?(window: DesktopWindow, session: DesktopSession): GroupPeople
}

/**
 * One account object lies beneath all four views, and the profile view is given the very list that
 * the list form shows, not a second one.
 */
function openViews(core: AppCore, data: ConversationData) {
  const account = contactsAccountOf(core, data)
  const list = createContactListData(account)
  return {
    /** What is stored here of the timeline and the contacts. */
    async ready(): Promise<void> {
      // The account's own data comes first and the contact directory second; if either fails,
      // opening the form fails with it.
      await data.ready
      await account.directory.localReady()
    },
    list,
    lookup: createContactLookupData(account),
    profile: createContactProfileData(account, list),
    banner: createContactBannerData(account),
  }
}

/** The people that the account knows, those whom it looks for, and those who write to it. */
export function createContactsFeature(ports: ContactsPorts): WindowFeature {
  const { owner, findData, storage, copyText, groupPeople } = ports
  const { preferences } = storage
  /** All windows share them. They end with the account. */
  const opened = new WeakMap<ConversationData, ReturnType<typeof openViews>>()

  const viewsOf = (session: DesktopSession) =>
    owner.readLocal(session, (core) => {
      // The session leads to its data, and the data to its views. A second window with the same
      // data gets the same views; setting them again then changes nothing.
      const data = dataOf(findData, core, session)
      const views = opened.get(data) ?? openViews(core, data)
      opened.set(data, views)
      return views
    })

  return (desktopWindow) => {
    const { controller: window } = desktopWindow

    // Kept in a constant because the profile server below looks through its open forms for a
    // result.
    const lookup = createFormServer({
      ...LOOKUP_FAILURES,
      owner,
      parse: parseContactLookupRequest,
      isSingle: true,
      open({ session }, handle) {
        const { lookup: data, profile } = viewsOf(session)
        return createContactLookup({ session, data, handle, profileOf: profile.stranger })
      },
    })

    return {
      'contact-lookup': lookup,

      'contact-list': createFormServer({
        ...LIST_FAILURES,
        owner,
        parse: parseContactListRequest,
        isSingle: true,
        async open({ session }, handle) {
          const { list: data } = viewsOf(session)
          // The stored order is read before the list is created, so its first snapshot need not be
          // sorted again.
          const sort = await savedSort(preferences)
          return createList({ session, data, preferences, sort, window, handle })
        },
      }),

      'contact-banner': createFormServer({
        ...BANNER_FAILURES,
        owner,
        parse: parseContactBannerRequest,
        isSingle: true,
        async open({ session, conversationId }, handle) {
          const views = viewsOf(session)
          // A banner depends on what is known of the conversation and the contacts, so both are
          // read from storage before it is opened.
          await views.ready()
          const banner = await views.banner.open(conversationId)
          return createContactBanner({ owner, session, banner, window, handle })
        },
      }),

      'contact-profile': createFormServer({
        ...PROFILE_FAILURES,
        owner,
        parse: parseContactProfileRequest,
        isSingle: true,
        async open({ session, target }, handle) {
          const views = viewsOf(session)

          // Finds the way to the person by the kind of target: a contact by id, a lookup result
          // through the window's open lookup, anybody else through a chat. Only a 'conversation'
          // waits for stored data.
          async function accessOf() {
            if (target.kind === 'contact') return views.profile.contact(target.contactId)
            if (target.kind === 'lookup-result') {
              // A result id counts only within the session that looked it up. With another
              // session, or once the lookup is closed, nothing is found and the profile fails with
              // ERR_CONTACT_NOT_FOUND.
              const access = lookup.findInOpenForms((input, flow) =>
                sameSession(input.session, session) ? flow.resolve(target.resultId) : undefined,
              )
              if (access) return access
              throw new DesktopSessionError('ERR_CONTACT_NOT_FOUND')
            }
            if (target.kind === 'conversation') await views.ready()
            return views.profile.chat(target, groupPeople?.(desktopWindow, session))
          }
          const access = await accessOf()
          return profileFlow({ owner, session, target, access, window, handle, copyText })
        },
      }),
    }
  }
}
