/*
 * Decides whether a command about muting may run now and passes it on to the group's data. Every
 * command first goes through `requireModeration`; the steps of confirming only change a flag in
 * the snapshot, while real changes run through `trackWrite`, which reports them by request id.
 */
import type { GroupMembersCommand, GroupModeration } from '../../../../bridge/groups/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import type { MembersFlow } from './members-form.ts'
import { requireMember, trackWrite } from './operations.ts'

type Moderating = Extract<
  GroupMembersCommand,
  {
    action:
      | 'request-mute-all'
      | 'cancel-mute-all'
      | 'confirm-mute-all'
      | 'unmute-all'
      | 'mute-members'
      | 'unmute'
  }
>

/** Only the owner of a normal group has it, and only once the members are known. */
export function requireModeration({ checkOwner, view }: MembersFlow): GroupModeration {
  // Throws ERR_FORBIDDEN for anybody but a normal group's owner, so the state below is only
  // examined for them.
  checkOwner()
  const { moderation, roster } = view()
  if (moderation && roster?.status === 'ready') return moderation
  throw new DesktopSessionError('ERR_INVALID_STATE')
}

const demand = (holds: boolean): void => {
  if (!holds) throw new DesktopSessionError('ERR_INVALID_STATE')
}

/** Who may write in the group. */
export function createModeration(flow: MembersFlow) {
  const { data } = flow

  return (requestId: string, command: Moderating): void | Promise<void> => {
    const moderation = requireModeration(flow)
    // Spreads the moderation read at the start of the command, so it must run before a write can
    // publish newer state.
    const confirming = (confirmingMuteAll: boolean) =>
      flow.change({ moderation: { ...moderation, confirmingMuteAll } })

    switch (command.action) {
      case 'request-mute-all':
        demand(!data.read().muteAll)
        return confirming(true)
      case 'cancel-mute-all':
        return confirming(false)
      case 'confirm-mute-all':
        demand(moderation.confirmingMuteAll && !data.read().muteAll)
        // The flag is cleared before the write, so a failed one has to be requested and confirmed
        // anew.
        confirming(false)
        return trackWrite(flow, requestId, () => data.setMuteAll(true))
      case 'unmute-all':
        demand(data.read().muteAll)
        confirming(false)
        return trackWrite(flow, requestId, () => data.setMuteAll(false))
      case 'mute-members': {
        const { duration, memberKeys } = command
        // Takes one member at a time: two keys leave one in `others` and are refused before
        // anybody is muted.
        const [memberKey = '', ...others] = memberKeys
        if (others.length > 0) throw new DesktopSessionError('ERR_ARGUMENT')
        const { key, mute } = requireMember(flow, memberKey)
        demand(!mute)
        return trackWrite(flow, requestId, () => data.mute(key, duration))
      }
      case 'unmute': {
        const { key, mute } = requireMember(flow, command.memberKey)
        demand(mute !== undefined)
        return trackWrite(flow, requestId, () => data.unmute(key))
      }
    }
  }
}
