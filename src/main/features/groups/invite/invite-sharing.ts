import { isDeepStrictEqual } from 'node:util'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import { knownMembers } from './invite-link.ts'
import { isAccessLost, type Shown } from './invite-rules.ts'
import { CLOSED, type InviteScreen } from './invite-screen.ts'
import type { ActiveLink } from './shown-invite.ts'

export interface InviteSharingPorts {
  readonly groupId: string
  /** Asks `assertLive` before each step. */
  saveQr(payload: string, assertLive: () => void): Promise<{ readonly kind: 'cancelled' | 'saved' }>
}

/** The link on its way to others: as a picture of its code, or as a card in their chats. */
export function createInviteSharing(
  { flow, shown, cards, kind, show, adopt, traceFailure }: InviteScreen,
  { groupId, saveQr }: InviteSharingPorts,
) {
  const { access, requireActive } = shown

  /** What is about to leave the program, unless it is no longer what the page shows. */
  async function verified(): Promise<ActiveLink> {
    const { read } = requireActive()
    try {
      const fresh = await shown.read(true)
      if (isDeepStrictEqual(fresh, read)) return requireActive()
      cards.close()
      adopt(fresh)
      throw new DesktopSessionError('ERR_INVALID_STATE')
    } catch (error) {
      if (isAccessLost(error)) flow.invalidate()
      else if (!flow.isClosed) traceFailure('verify-share', error, read.ver)
      throw error
    }
  }

  async function saveCode(): Promise<undefined> {
    show({ saveQr: { status: 'saving' } })
    try {
      const { read, value } = await verified()
      function assertLive(): void {
        access()
        if (requireActive().read !== read) throw new DesktopSessionError('ERR_INVALID_STATE')
      }
      const { kind: status } = await saveQr(value.qrPayload, assertLive)
      assertLive()
      show({ saveQr: { status } })
    } catch {
      if (flow.isClosed) return
      const error = { code: 'ERR_GROUP_INVITE_QR_SAVE' } as const
      console.warn('[desktop-group-invite] save_qr_failed', error)
      show({ saveQr: { status: 'failed', error } })
    }
  }

  async function share(status: Shown['forward']['status'], send: () => void): Promise<undefined> {
    if (cards.view().status !== status) throw new DesktopSessionError('ERR_INVALID_STATE')
    await verified()
    send()
    show({ forward: cards.view() })
  }

  function beginForward(): void {
    const { ver, link, expiry } = requireActive().read
    const own = kind === 'privacy' ? { link } : { expiry }
    const { profile } = shown
    cards.begin({ gid: groupId, ver, name: profile.name, count: knownMembers(profile), ...own })
    show({ forward: cards.view() })
  }

  return {
    saveCode(): Promise<undefined> {
      requireActive()
      return saveCode()
    },
    beginForward,
    share,
    closeForward(): void {
      cards.close()
      show({ forward: CLOSED })
    },
  }
}
