import type { GroupInviteInfo } from '@quorl/app-core/domains/group/services'
import type { InviteExpiryEditor } from '../../../../bridge/groups/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import { DAY_MS, sameExpiry } from './invite-link.ts'
import { CLOSED, type InviteScreen, type InviteScreenPorts } from './invite-screen.ts'

type OpenEditor = Exclude<InviteExpiryEditor, { status: 'closed' }>

/** Until when the link lets people in, which its owner decides. */
export function createExpiryEditor(
  { flow, shown, show, adopt, failReading }: InviteScreen,
  { info, invites, serverTimeNow }: Pick<InviteScreenPorts, 'info' | 'invites' | 'serverTimeNow'>,
) {
  const { access, requireActive, requireOwner } = shown

  async function write({ current, draft }: OpenEditor): Promise<undefined> {
    const { read } = requireActive()
    const { revision } = shown
    const expiry = draft.kind === 'permanent' ? 0 : serverTimeNow() + draft.days * DAY_MS
    show({ expiryEditor: { status: 'saving', current, draft } })
    try {
      await info.checkInviteMembership()
      access()
      requireOwner()
      requireActive()
      const target = { ...shown.request(), ver: read.ver }
      const saved = await invites.saveGroupInviteExpiry(target, expiry, revision)
      access()
      requireOwner()
      if (!saved) throw new DesktopSessionError('ERR_INVITE_REVISION_CHANGED')
      adopt({ ...read, expiry, invalid: false })
      show({ expiryEditor: CLOSED })
    } catch {
      if (!flow.isClosed) await showUnsaved({ ...read, expiry }, draft)
    }
  }

  /** The store may have saved it all the same: what it has now decides. */
  async function showUnsaved(wanted: GroupInviteInfo, draft: OpenEditor['draft']): Promise<void> {
    const error = { code: 'ERR_GROUP_INVITE_EXPIRY' } as const
    console.warn('[desktop-group-invite] expiry_failed', error)
    try {
      adopt(await shown.read())
      const { link } = shown
      const value = shown.view()
      const canRetry = link?.isOwner && link.ver === wanted.ver && value?.status === 'active'
      const isSaved = link?.expiry === wanted.expiry
      show({
        expiryEditor:
          canRetry && !isSaved ? { status: 'failed', current: value.expiry, draft, error } : CLOSED,
      })
    } catch (failed) {
      if (!flow.isClosed) failReading(failed)
    }
  }

  function opened(): OpenEditor | undefined {
    const { expiryEditor } = flow.data
    return expiryEditor.status === 'closed' ? undefined : expiryEditor
  }

  return {
    open(): void {
      requireOwner()
      const { expiry } = requireActive().value
      show({ expiryEditor: { status: 'editing', current: expiry, draft: expiry } })
    },

    draft(draft: OpenEditor['draft']): void {
      requireOwner()
      const editor = opened()
      if (editor) show({ expiryEditor: { status: 'editing', current: editor.current, draft } })
    },

    save(): undefined | Promise<undefined> {
      requireOwner()
      const editor = opened()
      if (!editor) return
      if (!sameExpiry(editor.current, editor.draft)) return write(editor)
      show({ expiryEditor: CLOSED })
    },

    close: () => show({ expiryEditor: CLOSED }),
  }
}
