/*
 * Makes the form servers of the contacts feature one by one, each from an owner, a window and a
 * way to find the session's views. The lookup server comes with an added `resolve`, which has the
 * shape of the `resolveLookup` that the profile server asks for. The lookup server is therefore
 * made first and its method passed on. Each `open` takes its data from the views and hands it to
 * the flow that runs the form.
 */
import type { AppCore } from '@quorl/app-core/api'
import {
  type ContactProfileTarget,
  parseContactBannerRequest,
  parseContactListRequest,
  parseContactLookupRequest,
  parseContactProfileRequest,
} from '../../../bridge/contacts/index.ts'
import { type DesktopSession, sameSession } from '../../../bridge/index.ts'
import type { DesktopOwner } from '../../account/owner/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { DesktopStorage } from '../../desktop/storage/index.ts'
import { createFormServer, type WindowController } from '../../ipc/index.ts'
import { createContactBanner } from './banner-flow.ts'
import { BANNER_FAILURES, LIST_FAILURES, LOOKUP_FAILURES, PROFILE_FAILURES } from './failures.ts'
import { createList, savedSort } from './list-flow.ts'
import { createContactLookup } from './lookup-flow.ts'
import type { GroupPeople } from './person-source.ts'
import type { ProfileAccess } from './profile-data.ts'
import { profileFlow } from './profile-flow.ts'
import type { FindViews } from './views.ts'

export interface ContactServerPorts {
  readonly owner: DesktopOwner<AppCore>
  readonly window: WindowController
  readonly viewsOf: FindViews
}

export const createContactListServer = (
  { owner, window, viewsOf }: ContactServerPorts,
  preferences: DesktopStorage['preferences'],
) =>
  createFormServer({
    ...LIST_FAILURES,
    owner,
    parse: parseContactListRequest,
    isSingle: true,
    async open({ session }, handle) {
      const { contactList: data } = viewsOf(session)
      // Awaited before the list is created, which takes the stored sort as a starting value.
      const sort = await savedSort(preferences)
      return createList({ session, data, preferences, sort, window, handle })
    },
  })

export const createContactBannerServer = ({ owner, window, viewsOf }: ContactServerPorts) =>
  createFormServer({
    ...BANNER_FAILURES,
    owner,
    parse: parseContactBannerRequest,
    isSingle: true,
    async open({ session, conversationId }, handle) {
      const { contactBanner, localReady } = viewsOf(session)
      // The conversation is opened only after the timeline and the contacts have been read from
      // storage, since the banner is drawn from them.
      await localReady()
      const banner = await contactBanner.open(conversationId)
      return createContactBanner({ owner, session, banner, window, handle })
    },
  })

export function createContactLookupServer({ owner, viewsOf }: ContactServerPorts) {
  const server = createFormServer({
    ...LOOKUP_FAILURES,
    owner,
    parse: parseContactLookupRequest,
    isSingle: true,
    open({ session }, handle) {
      const { contactLookup: data, contactProfile } = viewsOf(session)
      // The lookup can give a profile for a person found, through `stranger` of the shared profile
      // view, without opening a profile form.
      return createContactLookup({ session, data, handle, profileOf: contactProfile.stranger })
    },
  })

  // `resolve` reaches the server through the closure and not through `this`, so it can be handed
  // on as a bare function.
  return {
    ...server,

    /** The profile of somebody whom the window's lookup shows. */
    resolve(session: DesktopSession, resultId: string): ProfileAccess {
      // Both the session and the result id have to match. A result from an earlier session is
      // passed over, and if no open lookup knows the id, the caller gets ERR_CONTACT_NOT_FOUND.
      const access = server.findInOpenForms((input, flow) =>
        sameSession(input.session, session) ? flow.resolve(resultId) : undefined,
      )
      if (access) return access
      throw new DesktopSessionError('ERR_CONTACT_NOT_FOUND')
    },
  }
}

/**
 * What a profile needs beyond the common ports: the clipboard, the lookup's results and the people
 * of a group. `groupPeople` may give undefined, and the chat profile is then made without them.
 */
export interface ProfileServerPorts extends ContactServerPorts {
  copyText(text: string): Promise<void>
  resolveLookup(session: DesktopSession, resultId: string): ProfileAccess
  groupPeople(session: DesktopSession): GroupPeople | undefined
}

export function createContactProfileServer(ports: ProfileServerPorts) {
  const { owner, window, viewsOf, copyText, resolveLookup, groupPeople } = ports

  // Being async, it turns an error thrown by `resolveLookup` into a rejection. The views are found
  // first whatever the target, so a session without data fails here even for a lookup result.
  async function accessOf(
    session: DesktopSession,
    target: ContactProfileTarget,
  ): Promise<ProfileAccess> {
    const { contactProfile, localReady } = viewsOf(session)
    if (target.kind === 'contact') return contactProfile.contact(target.contactId)
    if (target.kind === 'lookup-result') return resolveLookup(session, target.resultId)
    // Only a conversation waits for local data; the other targets that end up in `chat` go there
    // at once.
    if (target.kind === 'conversation') await localReady()
    return contactProfile.chat(target, groupPeople(session))
  }

  return createFormServer({
    ...PROFILE_FAILURES,
    owner,
    parse: parseContactProfileRequest,
    isSingle: true,
    async open({ session, target }, handle) {
      // The access is settled before the flow exists, so a person who cannot be found means that
      // no form is opened.
      const access = await accessOf(session, target)
      return profileFlow({ owner, session, target, access, window, handle, copyText })
    },
  })
}
