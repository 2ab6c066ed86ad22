import type { DesktopSession } from '../../../bridge/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { DesktopOwner, OwnedCore } from '../owner/index.ts'
import type { AvatarFlow, AvatarForm, GroupAvatarHost } from './avatar-host.ts'

export interface FormAvatarsPorts<Core extends OwnedCore> {
  readonly owner: Pick<DesktopOwner<Core>, 'readLocal'>
  readonly host: Pick<GroupAvatarHost, 'flow' | 'profileFlow'>
  /**
   * Sends the bytes as they are. With `ownDid`, they are also stored as that account's own picture.
   * It ends with the core.
   */
  upload(core: Core, bytes: Uint8Array, signal: AbortSignal, ownDid?: string): Promise<string>
}

export type FormAvatars = ReturnType<typeof createFormAvatars>

/** The pictures of a form that the page opened in a session. Nothing waits while they are uploaded. */
export function createFormAvatars<Core extends OwnedCore>(ports: FormAvatarsPorts<Core>) {
  const { owner, host, upload } = ports

  function formOf(
    windowId: number,
    session: DesktopSession,
    assertOpen: () => void,
    isOwn: boolean,
  ): AvatarForm {
    const { account } = session
    if (account === null) throw new DesktopSessionError('ERR_UNAUTHENTICATED')
    return {
      windowId,
      account,
      assertOpen,
      async upload(bytes, signal) {
        const core = owner.readLocal(session, (core) => core)
        return upload(core, bytes, signal, isOwn ? account : undefined)
      },
    }
  }

  return {
    groupAvatars: (windowId: number, session: DesktopSession, assertOpen: () => void): AvatarFlow =>
      host.flow(formOf(windowId, session, assertOpen, false)),

    profileAvatars: (
      windowId: number,
      session: DesktopSession,
      assertOpen: () => void,
    ): AvatarFlow => host.profileFlow(formOf(windowId, session, assertOpen, true)),
  }
}
