/*
 * Connects the profile form of each window to the account's core, its data and the desktop. A raw
 * request is parsed into a form request, and opening a form reads the session's data, waits until
 * it is ready and builds a flow from it. The flow gets its effects as callbacks bound to that
 * session and window, so it needs to know neither the owner nor the window id.
 */
import type { AppCore } from '@quorl/app-core/api'
import { frameContactCard } from '@quorl/app-core/domains/message'
import { canonicalDid, orAborted, personName } from '@quorl/app-core/lib'
import type { DesktopSession } from '../../../bridge/index.ts'
import {
  type MyProfileCommand,
  type MyProfileView,
  parseMyProfileRequest,
} from '../../../bridge/profile/index.ts'
import type { FormAvatars } from '../../account/avatars/index.ts'
import { type FindData, requireData } from '../../account/data/index.ts'
import { createSaves, type DesktopOwner, UNCANCELLED } from '../../account/owner/index.ts'
import { createFormServer, type FormRequest, type WindowFeature } from '../../ipc/index.ts'
import { createCardShare, saveQrPng } from '../cards/index.ts'
import { createMyProfileFlow, type MyProfileFlow } from './my-profile-flow.ts'
import type { ProfileChange } from './profile-editor.ts'

export interface ProfilePorts {
  readonly owner: DesktopOwner<AppCore>
  readonly findData: FindData
  readonly profileAvatars: FormAvatars['profileAvatars']
  copyText(text: string): Promise<void>
  /** Asks the user for a place. Null when cancelled. */
  chooseFile(windowId: number, name: string): Promise<string | null>
}

type ProfileRequest = FormRequest<
  { readonly session: DesktopSession },
  MyProfileCommand,
  MyProfileFlow
>

/**
 * Target queries and QR saving return values of their own, so they become "run" requests that call
 * the flow directly. The others already have the shape that the form server takes.
 */
function parse(raw: unknown): ProfileRequest {
  const request = parseMyProfileRequest(raw)
  if (request.op === 'targets') {
    const { handle, input } = request
    return { op: 'run', handle, run: (flow) => flow.targets(input) }
  }
  if (request.op === 'saveCardQr') {
    return { op: 'run', handle: request.handle, run: (flow) => flow.saveCardQr() }
  }
  return request
}

/**
 * The name is worked out from the profile without its DID, with an empty string to fall back on.
 */
const contactCard = ({ did, ...person }: MyProfileView): string =>
  frameContactCard({ did: canonicalDid(did), name: personName(person, '') })

/** The own profile, as a window shows and changes it. */
export function createProfileFeature(ports: ProfilePorts): WindowFeature {
  const { owner, findData, profileAvatars, copyText, chooseFile } = ports
  // Made once for all windows, outside the servers: a save begun by an editor that was left must
  // still be found when the next one opens.
  const openSaves = createSaves<ProfileChange>(owner)

  const createMyProfileServer = (windowId: number) =>
    createFormServer({
      owner,
      parse,
      fallbackCode: 'ERR_PROFILE_LOAD',
      // Core and data are read together for one session. The wait for the data may outlast the
      // form, so the form is checked again before a flow is built on it.
      async open({ session }, handle) {
        const { core, data } = owner.readLocal(session, (core) => ({
          core,
          data: requireData(findData, core, session),
        }))
        await data.ready
        handle.assertForm()
        const { myProfile, attachmentMedia } = data
        return createMyProfileFlow({
          session,
          handle,
          profile: {
            ...myProfile,
            // Whoever signs for the account may not change meanwhile. A name is signed for it alone.
            setAvatar: (ref, turn = UNCANCELLED) =>
              owner.use(session, () => orAborted(turn.signal, myProfile.setAvatar(ref, turn))),
          },
          // Saves are looked up by session and field, so a nickname being saved is not taken for a
          // username.
          savesOf: (field) => openSaves({ session, what: field, work: attachmentMedia.work }),
          avatars: profileAvatars(windowId, session, handle.assertForm),
          openCards: (events) => createCardShare({ core, data, ...events }, contactCard),
          copyText,
          // The file name takes the first eight characters of the DID: one that begins with
          // "a1b2c3d4e5" gives "card-a1b2c3d4.png".
          saveQr: ({ did, cardQr }) =>
            saveQrPng({
              name: `card-${did.slice(0, 8)}.png`,
              payload: cardQr,
              // A callback, so that the session is checked when the saving asks, not when it
              // starts.
              assertSession: () => owner.assertSession(session),
              chooseFile: (name) => chooseFile(windowId, name),
            }),
        })
      },
    })

  return ({ id }) => ({ 'my-profile': createMyProfileServer(id) })
}
