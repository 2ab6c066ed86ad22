import { isDeepStrictEqual } from 'node:util'
import type { GroupInviteInfo } from '@quorl/app-core/domains/group/services'
import type { InviteCard } from '@quorl/app-core/domains/message'
import type { TargetPage, TargetQuery } from '../../../../bridge/chat/index.ts'
import type {
  GroupInviteCommand,
  GroupInviteSnapshot,
  InviteExpiryEditor,
} from '../../../../bridge/groups/index.ts'
import type { BridgeResult, DesktopSession } from '../../../../bridge/index.ts'
import type { DesktopGroupServices, GroupInfoData } from '../../../account/groups/index.ts'
import { desktopErrorCode, desktopTrace } from '../../../desktop/log/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import {
  createFlowState,
  createReceipts,
  type FormFlow,
  type FormHandle,
  failure,
} from '../../../ipc/index.ts'
import type { CardShare, CardSharePorts } from '../../cards/index.ts'
import { DAY_MS, knownMembers, sameExpiry } from './invite-link.ts'
import { codeOf, fitsDialog, isAccessLost, type Shown } from './invite-rules.ts'
import { type ActiveLink, createShownInvite } from './shown-invite.ts'

export interface GroupInviteResources {
  readonly session: DesktopSession
  readonly handle: FormHandle
  readonly groupId: string
  readonly info: Pick<GroupInfoData, 'checkInviteMembership' | 'profile' | 'subscribeInvite'>
  readonly invites: DesktopGroupServices['invites']
  openCards(events: Pick<CardSharePorts, 'changed' | 'finished'>): CardShare<InviteCard>
  /** Asks `assertLive` before each step. */
  saveQr(payload: string, assertLive: () => void): Promise<{ readonly kind: 'cancelled' | 'saved' }>
  serverTimeNow(): number
}

export interface GroupInviteFlow extends FormFlow<GroupInviteCommand> {
  targets(query: TargetQuery): Promise<BridgeResult<TargetPage>>
}

type Outcome = Extract<BridgeResult, { ok: false }> | undefined

/** The days that are left are counted anew this often. */
const RECOUNT_MS = 30_000

const CLOSED = { status: 'closed' } as const
const IDLE = { status: 'idle' } as const

/**
 * The invitation into a group: its code, how long it holds, and whom it is sent to. What it showed
 * last is never trusted: each link that leaves it has been read again.
 */
export function createGroupInviteFlow(options: GroupInviteResources): GroupInviteFlow {
  const { session, handle, groupId, info, invites, openCards, saveQr, serverTimeNow } = options
  const shown = openShown()
  const { access, requireActive, requireOwner, isOutdated } = shown
  const { kind, role } = shown.profile
  let recount: NodeJS.Timeout | undefined
  let isReading = false
  let isLocked = false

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

  /** What another window or device has done meanwhile. */
  function lookAgain(): void {
    if (!flow.isClosed && !isLocked && !isReading && isOutdated()) void refresh('read')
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

  async function saveExpiry({ current, draft }: OpenEditor): Promise<undefined> {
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

  /** What needs no waiting is done when it returns, so that the next command finds it done. */
  function run(requestId: string, command: GroupInviteCommand): Outcome | Promise<Outcome> {
    const { expiryEditor } = flow.data
    switch (command.action) {
      case 'refresh':
        return refresh('read').then(() => undefined)
      case 'open-expiry': {
        requireOwner()
        const { expiry } = requireActive().value
        show({ expiryEditor: { status: 'editing', current: expiry, draft: expiry } })
        return
      }
      case 'set-expiry-draft': {
        requireOwner()
        if (expiryEditor.status === 'closed') return
        const { current } = expiryEditor
        show({ expiryEditor: { status: 'editing', current, draft: command.expiry } })
        return
      }
      case 'save-expiry':
        requireOwner()
        if (expiryEditor.status === 'closed') return
        if (!sameExpiry(expiryEditor.current, expiryEditor.draft)) return saveExpiry(expiryEditor)
        show({ expiryEditor: CLOSED })
        return
      case 'cancel-expiry':
        show({ expiryEditor: CLOSED })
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
        requireActive()
        return saveCode()
      case 'begin-forward':
        beginForward()
        return
      case 'submit-forward':
        return share('choosing', () => cards.send(requestId, command.targetIds))
      case 'retry-forward':
        return share('partial-failure', () => cards.retry(requestId, command.batchId))
      case 'close-forward':
        cards.close()
        show({ forward: CLOSED })
        return
      default:
        command satisfies never
    }
  }

  function perform(requestId: string, command: GroupInviteCommand): Outcome | Promise<Outcome> {
    const { action } = command
    if (action === 'refresh') handle.assertForm()
    else access()
    if (isLocked || isReading) throw new DesktopSessionError('ERR_BUSY')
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

    snapshot() {
      const { data, ...rest } = flow.snapshot()
      return { ...rest, data: withClock(data) }
    },

    start() {
      flow.onClose(() => {
        forget()
        shown.close()
      })
      flow.onClose(info.subscribeInvite(follow))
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

type OpenEditor = Exclude<InviteExpiryEditor, { status: 'closed' }>
