import { muteNotice } from '@quorl/ui-shared/formatters'
import type { TextKey } from '@quorl/ui-shared/i18n'
import type { SendPermission } from '../../../bridge/groups/index.ts'
import { type OpenChat, t } from '../../chat/index.ts'
import { WORKSPACE_LOCALE } from '../../product-ui/index.ts'

type Refusal = Extract<SendPermission, { allowed: false }>

const HINTS: Readonly<Record<Refusal['reason'], TextKey>> = {
  muted: '你已被禁言',
  dissolved: '群已解散',
  'not-member': '你已被移出',
  loading: '加载中…',
  'key-recovering': '群聊恢复中,暂不能发送…',
  unavailable: '暂不可用',
}

/** What goes by in a moment. A text can be written already. */
const PASSING: readonly Refusal['reason'][] = ['loading', 'key-recovering']

/** Why nobody can write here now. */
export const readOnlyReason = (permission?: SendPermission): Refusal | undefined =>
  permission && !permission.allowed && !PASSING.includes(permission.reason) ? permission : undefined

export const refusalText = (refusal: Refusal): string =>
  refusal.reason === 'muted' ? muteNotice(refusal.mute, WORKSPACE_LOCALE) : t(HINTS[refusal.reason])

/** Lets the composer send only where the group does. */
export function followPermission({ view, writing }: OpenChat['thread']): () => void {
  let known: SendPermission | undefined
  function follow(): void {
    const { page } = view.get()
    if (!page) return // what is entered waits for it
    const permission = page.sendPermission
    if (permission && permission === known) return
    known = permission
    const canSend = permission?.allowed === true
    const hint = permission && !permission.allowed ? t(HINTS[permission.reason]) : undefined
    const disabled = readOnlyReason(permission) !== undefined
    const before = writing.get()
    const isSame =
      before.canSend === canSend && before.hint === hint && before.disabled === disabled
    if (!isSame) writing.update({ canSend, hint, disabled })
  }
  follow()
  return view.subscribe(follow)
}
