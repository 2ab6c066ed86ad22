import type { GroupInviteInfo } from '@quorl/app-core/domains/group/services'
import type { InviteCard } from '@quorl/app-core/domains/message'
import type { GroupInviteSnapshot } from '../../../../bridge/groups/index.ts'
import type { DesktopSession } from '../../../../bridge/index.ts'
import type { DesktopGroupServices, GroupInfoData } from '../../../account/groups/index.ts'
import { desktopErrorCode, desktopTrace } from '../../../desktop/log/index.ts'
import { createFlowState, type FormHandle } from '../../../ipc/index.ts'
import type { CardShare, CardSharePorts } from '../../cards/index.ts'
import { isAccessLost, type Shown } from './invite-rules.ts'
import { createShownInvite } from './shown-invite.ts'

export interface InviteScreenPorts {
  readonly session: DesktopSession
  readonly handle: FormHandle
  readonly groupId: string
  readonly info: Pick<GroupInfoData, 'checkInviteMembership' | 'profile'>
  readonly invites: DesktopGroupServices['invites']
  openCards(events: Pick<CardSharePorts, 'changed' | 'finished'>): CardShare<InviteCard>
  serverTimeNow(): number
}

export type InviteScreen = ReturnType<typeof createInviteScreen>

/** The days that are left are counted anew this often. */
const RECOUNT_MS = 30_000

export const CLOSED = { status: 'closed' } as const
export const IDLE = { status: 'idle' } as const

/** What the page sees of the invitation: the link as the store has it, and what is done with it. */
export function createInviteScreen(options: InviteScreenPorts) {
  const { session, handle, groupId, info, invites, openCards, serverTimeNow } = options
  const shown = openShown()
  const { access, isOutdated } = shown
  const { kind, role } = shown.profile
  let recount: NodeJS.Timeout | undefined
  let isReading = false

  function openShown() {
    try {
      const opened = createShownInvite({
        groupId,
        selfDid: session.account ?? '',
        info,
        invites,
        assertLive: handle.assertForm,
        serverTimeNow,
      })
      trace('open', { result: 'ok' })
      return opened
    } catch (error) {
      traceFailure('open', error)
      throw error
    }
  }

  const withClock = (data: Shown): GroupInviteSnapshot => ({
    ...data,
    serverClockOffsetMs: serverTimeNow() - Date.now(),
  })
  const flow = createFlowState<Shown>(
    session,
    {
      ...header(),
      link: { status: 'loading' },
      expiryEditor: CLOSED,
      regenerate: IDLE,
      saveQr: IDLE,
      forward: CLOSED,
    },
    (change) => {
      if (change.kind !== 'snapshot') return handle.emit(change)
      const { snapshot } = change
      handle.emit({ ...change, snapshot: { ...snapshot, data: withClock(snapshot.data) } })
    },
  )
  const show = (changes: Partial<Shown>) => flow.publish({ ...flow.data, ...changes })
  const cards = openCards({
    changed: () => show({ forward: cards.view() }),
    finished: () => show({ forward: cards.view() }),
  })

  function trace(stage: string, fields: Readonly<Record<string, unknown>>): void {
    desktopTrace('group.invite', { stage, group: groupId.slice(0, 8), ...fields })
  }

  function traceFailure(stage: string, error: unknown, version?: number): void {
    const code = desktopErrorCode(error, 'ERR_GROUP_INVITE_UPDATE')
    trace(stage, { code, ...(version !== undefined && { version }) })
  }

  function header() {
    const { name, avatarUrl, memberCount } = shown.profile
    return {
      kind,
      role: role === 'owner' ? role : ('member' as const),
      name,
      avatarUrl,
      ...(kind === 'group' && { memberCount }),
      canManage: role === 'owner' && (shown.link?.isOwner ?? true),
    }
  }

  function showLink(): void {
    clearTimeout(recount)
    const value = shown.view()
    if (!value) return
    const isActive = value.status === 'active'
    if (!isActive) cards.close()
    show({
      ...header(),
      link: { status: 'ready', value },
      forward: cards.view(),
      ...(!isActive && { expiryEditor: CLOSED }),
    })
    if (value.status === 'active' && value.expiry.kind === 'days') {
      const left = value.expiry.expiresAt - serverTimeNow()
      recount = setTimeout(showLink, Math.max(1, Math.min(left, RECOUNT_MS)))
    }
  }

  function adopt(read: GroupInviteInfo): void {
    shown.adopt(read)
    showLink()
  }

  function forget(): void {
    shown.forget()
    clearTimeout(recount)
    cards.close()
  }

  function failReading(error: unknown): void {
    if (isAccessLost(error)) {
      flow.invalidate()
      return
    }
    forget()
    show({
      link: { status: 'failed', error: { code: 'ERR_GROUP_INVITE_LOAD' } },
      forward: CLOSED,
      expiryEditor: CLOSED,
    })
  }

  async function refresh(stage: string, previousVersion?: number): Promise<void> {
    if (isReading || flow.isClosed) return
    isReading = true
    forget()
    show({
      link: { status: 'loading' },
      expiryEditor: CLOSED,
      forward: CLOSED,
      saveQr: IDLE,
      regenerate: IDLE,
    })
    const started = Date.now()
    try {
      adopt(await shown.read())
      const { link } = flow.data
      trace(stage, {
        result: link.status === 'ready' ? link.value.status : link.status,
        elapsedMs: Date.now() - started,
        previousVersion,
      })
    } catch (error) {
      if (flow.isClosed) return
      traceFailure(stage, error, previousVersion)
      failReading(error)
    } finally {
      isReading = false
    }
  }

  function follow(): void {
    try {
      const now = access()
      if (now.kind !== kind || now.role !== role) flow.invalidate()
      else if (shown.link) showLink()
      else show(header())
    } catch (error) {
      if (isAccessLost(error)) flow.invalidate()
    }
  }

  return {
    flow,
    shown,
    cards,
    kind,
    show,
    adopt,
    forget,
    failReading,
    refresh,
    follow,
    trace,
    traceFailure,

    get isReading(): boolean {
      return isReading
    },

    snapshot() {
      const { data, ...rest } = flow.snapshot()
      return { ...rest, data: withClock(data) }
    },

    /** What another window or device has done meanwhile. */
    lookAgain(): void {
      if (!flow.isClosed && !isReading && isOutdated()) void refresh('read')
    },
  }
}
