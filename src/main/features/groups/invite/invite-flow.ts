import type { TargetPage, TargetQuery } from '../../../../bridge/chat/index.ts'
import type { GroupInviteCommand } from '../../../../bridge/groups/index.ts'
import type { BridgeResult } from '../../../../bridge/index.ts'
import type { GroupInfoData } from '../../../account/groups/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import { createReceipts, type FormFlow, failure } from '../../../ipc/index.ts'
import { createExpiryEditor } from './expiry-editor.ts'
import { codeOf, fitsDialog, isAccessLost } from './invite-rules.ts'
import { createInviteScreen, IDLE, type InviteScreenPorts } from './invite-screen.ts'
import { createInviteSharing, type InviteSharingPorts } from './invite-sharing.ts'

export interface GroupInviteResources extends InviteScreenPorts, InviteSharingPorts {
  readonly info: Pick<GroupInfoData, 'checkInviteMembership' | 'profile' | 'subscribeInvite'>
}

export interface GroupInviteFlow extends FormFlow<GroupInviteCommand> {
  targets(query: TargetQuery): Promise<BridgeResult<TargetPage>>
}

type Outcome = Extract<BridgeResult, { ok: false }> | undefined

/**
 * The invitation into a group: its code, how long it holds, and whom it is sent to. What it showed
 * last is never trusted: each link that leaves it has been read again.
 */
export function createGroupInviteFlow(options: GroupInviteResources): GroupInviteFlow {
  const { handle, info, invites } = options
  const screen = createInviteScreen(options)
  const { flow, shown, cards, show, forget, refresh, trace, traceFailure } = screen
  const { access, requireActive, requireOwner } = shown
  const expiry = createExpiryEditor(screen, options)
  const sharing = createInviteSharing(screen, options)
  let isLocked = false

  function lookAgain(): void {
    if (!isLocked) screen.lookAgain()
  }

  async function regenerate(): Promise<Outcome> {
    const { ver } = requireOwner()
    show({ regenerate: { status: 'running' } })
    try {
      await info.checkInviteMembership()
      access()
      requireOwner()
      await invites.regenerateGroupInvite(shown.request(), ver, shown.signal)
    } catch (error) {
      if (flow.isClosed) throw error
      traceFailure('rotate', error, ver)
      if (isAccessLost(error)) {
        flow.invalidate()
        throw error
      }
      await refresh('read-after-rotate-error', ver)
      // The store has done it, although nobody heard of that.
      const isDone = (shown.link?.ver ?? 0) > ver
      return isDone ? undefined : failure('ERR_GROUP_INVITE_REGENERATE')
    }
    trace('rotate-confirmed', { previousVersion: ver })
    await refresh('read-after-rotate', ver)
  }

  /** What needs no waiting is done when it returns, so that the next command finds it done. */
  function run(requestId: string, command: GroupInviteCommand): Outcome | Promise<Outcome> {
    switch (command.action) {
      case 'refresh':
        return refresh('read').then(() => undefined)
      case 'open-expiry':
        expiry.open()
        return
      case 'set-expiry-draft':
        expiry.draft(command.expiry)
        return
      case 'save-expiry':
        return expiry.save()
      case 'cancel-expiry':
        expiry.close()
        return
      case 'request-regenerate':
        requireOwner()
        show({ regenerate: { status: 'confirming' } })
        return
      case 'cancel-regenerate':
        show({ regenerate: IDLE })
        return
      case 'confirm-regenerate':
        return regenerate()
      case 'save-qr':
        return sharing.saveCode()
      case 'begin-forward':
        sharing.beginForward()
        return
      case 'submit-forward':
        return sharing.share('choosing', () => cards.send(requestId, command.targetIds))
      case 'retry-forward':
        return sharing.share('partial-failure', () => cards.retry(requestId, command.batchId))
      case 'close-forward':
        sharing.closeForward()
        return
      default:
        command satisfies never
    }
  }

  function perform(requestId: string, command: GroupInviteCommand): Outcome | Promise<Outcome> {
    const { action } = command
    if (action === 'refresh') handle.assertForm()
    else access()
    if (isLocked || screen.isReading) throw new DesktopSessionError('ERR_BUSY')
    if (!fitsDialog(action, flow.data)) {
      throw new DesktopSessionError('ERR_INVALID_STATE')
    }
    const outcome = run(requestId, command)
    if (!(outcome instanceof Promise)) return outcome
    isLocked = true
    return outcome.finally(() => {
      isLocked = false
      lookAgain()
    })
  }

  const receipts = createReceipts({ codeOf: (error) => codeOf(error, 'ERR_GROUP_INVITE_UPDATE') })

  return {
    busy: () => isLocked,

    snapshot: screen.snapshot,

    start() {
      flow.onClose(() => {
        forget()
        shown.close()
      })
      flow.onClose(info.subscribeInvite(screen.follow))
      flow.onClose(invites.subscribe(lookAgain))
      void refresh('read')
    },

    execute: (requestId, command) =>
      receipts(requestId, command, () => perform(requestId, command)),

    async targets(query) {
      try {
        requireActive()
        const value = await cards.targets(query)
        requireActive()
        return { ok: true, value }
      } catch (error) {
        return failure(codeOf(error, 'ERR_GROUP_INVITE_TARGETS'))
      }
    },

    close: flow.close,
  }
}
