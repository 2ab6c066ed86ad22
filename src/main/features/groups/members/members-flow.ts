/*
 * Holds the state and the commands behind one form, which shows either a group's members or its
 * join requests. A command enters through `execute`, is checked by `snapshot`, passes the receipts
 * and reaches `perform`, which answers it directly or hands it to `write`. The parts for roster,
 * requests, removal, moderation and additions get the same `shared` object and publish into the
 * one snapshot through `change`. Kind and role are read once at creation, and `checkAccess` ends
 * the flow when they no longer match. `start` subscribes to the data and triggers the first load.
 */
import { hasCode, singleFlight } from '@quorl/app-core/lib'
import type {
  CandidateQuery,
  GroupMembersCommand,
  GroupMembersScope,
  GroupMembersSnapshot,
} from '../../../../bridge/groups/index.ts'
import type { BridgeResult } from '../../../../bridge/index.ts'
import { desktopTrace } from '../../../desktop/log/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import {
  createFlowState,
  createReceipts,
  createTokens,
  createTokenTable,
  type FormFlow,
  type FormHandle,
  failure,
} from '../../../ipc/index.ts'
import { createAdditions } from './additions.ts'
import { createCandidates } from './candidates.ts'
import { codeOf, failedState, isRevoked, LOAD_FAILED } from './failures.ts'
import { createJoinRequests } from './join-requests.ts'
import type { GroupMembersData } from './members-data.ts'
import type { MembersFlow } from './members-form.ts'
import { createModeration } from './moderation.ts'
import { createRemoval } from './removal.ts'
import { createRosterView } from './roster-view.ts'

type Command = GroupMembersCommand
/** Those that run one at a time. */
type WriteCommand = Exclude<
  Command,
  { action: 'refresh' | 'set-query' | 'approve' | 'reject' | 'approve-all' | 'reject-all' }
>

export interface MembersFlowOptions {
  readonly scope: GroupMembersScope
  readonly data: GroupMembersData
  readonly handle: FormHandle
  serverTimeNow(): number
}

const refusal = (code: `ERR_${string}`) => new DesktopSessionError(code)

/** The members of a group in one form, with what can be done to them, or with those who want to join. */
export function createGroupMembersFlow({ scope, data, handle, serverTimeNow }: MembersFlowOptions) {
  const { kind, role, confirmJoin } = data.access()
  const isNormal = kind === 'group'
  const isOwner = role === 'owner'
  const isRequestsView = scope.view === 'requests'
  const isRosterView = isNormal && !isRequestsView
  // Join requests exist here only for the owner of a normal group with `confirmJoin` on. Failing
  // before any state is made means that no flow has to be closed again.
  if (isRequestsView && !(isNormal && isOwner && confirmJoin)) throw refusal('ERR_FORBIDDEN')

  const loading = { status: 'loading' } as const
  const exitKind = isOwner ? 'dissolve' : 'leave'
  // A null part does not belong to this form, while a loading one is still to come. A privacy
  // group has a null roster, for example, and an ordinary member of a normal group has a roster
  // but null moderation.
  const flow = createFlowState<GroupMembersSnapshot>(
    scope.session,
    {
      kind,
      role,
      query: '',
      roster: isRosterView ? loading : null,
      removal: { status: 'closed' },
      requests: isRequestsView ? loading : null,
      requestOperations: {},
      batch: { status: 'idle' },
      moderation:
        isRosterView && isOwner
          ? { muteAll: false, confirmingMuteAll: false, status: { kind: 'off' }, muted: loading }
          : null,
      exit: { kind: exitKind, status: 'idle' },
      operations: {},
    },
    handle.emit,
  )
  // True while a write's promise is unsettled. `perform` then refuses every command, a refresh
  // included.
  let isWriting = false

  // The merge is shallow, so a nested part such as `moderation` must be passed whole or its other
  // fields are lost.
  const change = (part: Partial<GroupMembersSnapshot>) => flow.publish({ ...flow.data, ...part })

  /** From then on the group may be gone, while the page still reads how that went. */
  const isLeaving = () => ['running', 'done'].includes(flow.data.exit.status)

  function checkAccess(): void {
    handle.assertForm()
    if (flow.isClosed) throw refusal('ERR_STALE_SESSION')
    const now = data.access()
    const isSame = now.kind === kind && now.role === role
    // `confirmJoin` matters only to the requests view: switching it off ends that form but leaves
    // a roster form open.
    if (isSame && (!isRequestsView || now.confirmJoin)) return
    flow.invalidate()
    throw refusal('ERR_STALE_SESSION')
  }

  function readFailed(stage: 'roster' | 'requests', error: unknown): void {
    const code = codeOf(error, LOAD_FAILED)
    // A revoked code ends the flow instead of being shown as a failed read, and is not traced.
    if (isRevoked(code)) {
      flow.invalidate()
      return
    }
    desktopTrace('group.members', { stage, code })
    const { roster, requests, moderation } = flow.data
    if (stage === 'requests') {
      change({ requests: requests && failedState(requests, code) })
    } else {
      // The list of muted members fails together with the roster. Parts that are null stay null.
      const muted = moderation && failedState(moderation.muted, code)
      change({
        roster: roster && failedState(roster, code),
        moderation: moderation && muted && { ...moderation, muted },
      })
    }
  }

  const tokens = createTokens()
  const shared: MembersFlow = {
    data,
    tokens,
    members: createTokenTable(tokens, 'member'),
    // Publishing replaces the snapshot object, so the parts must ask for it again instead of
    // keeping an old one.
    view: () => flow.data,
    isClosed: () => flow.isClosed,
    change,
    checkAccess,
    // With 'any' the owner of a privacy group passes too; the default also demands a normal group.
    checkOwner(wanted = 'normal') {
      checkAccess()
      if (!isOwner || (wanted === 'normal' && !isNormal)) throw refusal('ERR_FORBIDDEN')
    },
    update,
    readFailed,
    writeFailed(error) {
      const code = codeOf(error)
      if (isRevoked(code)) flow.invalidate()
      return code
    },
  }
  const roster = createRosterView(shared, serverTimeNow)
  const requests = createJoinRequests(shared, isLeaving)
  const removal = createRemoval(shared)
  const moderation = createModeration(shared)
  const add = createAdditions(shared)
  const candidates = createCandidates(shared)

  function update(): void {
    // Once an exit runs, losing access is expected. Checking it here would invalidate the flow
    // before the page could read the result.
    if (flow.isClosed || isLeaving()) return
    try {
      checkAccess()
      if (isRosterView) roster.project()
      if (isRequestsView) requests.update()
    } catch (error) {
      // ERR_BUSY leaves the last published state as it is instead of turning it into a failure.
      if (!flow.isClosed && !hasCode(error, 'ERR_BUSY')) readFailed('roster', error)
    }
  }

  const refreshRoster = singleFlight<void, void>(async () => {
    try {
      checkAccess()
      await data.refresh()
      update()
    } catch (error) {
      if (!flow.isClosed && !isLeaving()) readFailed('roster', error)
    }
  })

  async function exit(): Promise<void> {
    // A failed exit may be confirmed again directly, without another `request-exit`.
    if (!['confirming', 'failed'].includes(flow.data.exit.status)) {
      throw refusal('ERR_INVALID_STATE')
    }
    requests.drop()
    // Published before the wait, because 'running' is what makes `update` and `snapshot` skip the
    // access check.
    change({ exit: { kind: exitKind, status: 'running' } })
    try {
      await data.exit(exitKind)
      change({ exit: { kind: exitKind, status: 'done' } })
    } catch (error) {
      // The failure goes into the snapshot and is not thrown, so the command itself still counts
      // as accepted.
      change({ exit: { kind: exitKind, status: 'failed', error: { code: codeOf(error) } } })
    }
  }

  /** What needs no waiting is done before it returns. */
  function write(requestId: string, command: WriteCommand): void | Promise<void> {
    switch (command.action) {
      case 'request-exit':
        return change({ exit: { kind: exitKind, status: 'confirming' } })
      case 'cancel-exit':
        return change({ exit: { kind: exitKind, status: 'idle' } })
      case 'confirm-exit':
        return exit()
      case 'request-remove':
        return removal.ask(command.memberKey)
      case 'request-remove-author':
        return removal.askForAuthor(command.senderKey)
      case 'cancel-remove':
        return removal.cancel()
      case 'confirm-remove':
        return removal.confirm()
      case 'add-members':
        return add(requestId, command.contactIds)
      default:
        return moderation(requestId, command)
    }
  }

  function perform(requestId: string, command: Command): void | Promise<void> {
    checkAccess()
    if (flow.data.exit.status === 'done') throw refusal('ERR_INVALID_STATE')
    // Stands before the switch, so that refreshes, queries and decisions also wait for a running
    // write.
    if (isWriting) throw refusal('ERR_BUSY')
    switch (command.action) {
      case 'refresh':
        return isRequestsView ? requests.load() : refreshRoster()
      case 'set-query':
        if (!isNormal) throw refusal('ERR_FORBIDDEN')
        // Trimmed before it is stored: ' CAR ' becomes 'CAR'. The update that follows applies it
        // to the roster at once.
        change({ query: command.query.trim() })
        return update()
      case 'approve':
      case 'reject':
        return requests.decideOne(command.requestId, command.action)
      case 'approve-all':
        return requests.decideAll('approve')
      case 'reject-all':
        return requests.decideAll('reject')
    }
    // Decisions on requests do not set `isWriting`, so a write has to ask for pending ones
    // separately.
    if (requests.isPending()) throw refusal('ERR_BUSY')
    const work = write(requestId, command)
    // Without a promise the command has already finished, and there is nothing to block others
    // for.
    if (!work) return
    isWriting = true
    return work.finally(() => {
      isWriting = false
    })
  }

  function snapshot() {
    handle.assertForm()
    if (flow.isClosed) throw refusal('ERR_STALE_SESSION')
    // During and after an exit the membership may be gone, yet the page must still be able to read
    // the exit status.
    if (!isLeaving()) checkAccess()
    return flow.snapshot()
  }

  const receipts = createReceipts({ limit: Number.POSITIVE_INFINITY, codeOf })

  async function answering<T>(read: () => Promise<T>): Promise<BridgeResult<T>> {
    try {
      return { ok: true, value: await read() }
    } catch (error) {
      return failure(codeOf(error, LOAD_FAILED))
    }
  }

  return {
    snapshot,

    start() {
      // Only the requests view listens for changed requests. What is registered with `onClose` is
      // released with the flow.
      flow.onClose(data.subscribe(update, isRequestsView ? requests.changed : undefined))
      flow.onClose(roster.close)
      flow.onClose(data.close)
      if (isRosterView) {
        try {
          roster.project()
        } catch (error) {
          // Nothing may be stored here of a group that the account has just joined.
          if (hasCode(error, 'ERR_GROUP_ROSTER', 'ERR_BUSY')) void refreshRoster()
          else readFailed('roster', error)
        }
      }
      if (isRequestsView) void requests.load()
    },

    /** Who may not ask leaves no trace. */
    execute(requestId, command) {
      // Called for its checks alone. A refusal returns here, before the receipts see the request
      // id.
      try {
        snapshot()
      } catch (error) {
        return failure(codeOf(error))
      }
      return receipts(requestId, command, () => {
        const work = perform(requestId, command)
        return work instanceof Promise ? work.then(() => undefined) : undefined
      })
    },

    addCandidates: (input: CandidateQuery) => answering(() => candidates.toAdd(input)),
    muteCandidates: (input: CandidateQuery) => answering(() => candidates.toMute(input)),

    /** The DID of a member whom the page knows by this key, for as long as they are in the group. */
    resolveMember(key: string): string | undefined {
      // An unknown key gives undefined without an access check. A known one can still throw if
      // access has changed, and gives undefined if that member has left.
      const did = shared.members.idOf(key)
      if (did === undefined) return
      checkAccess()
      return data.hasMember(did) ? did : undefined
    },

    close: flow.close,
  } satisfies FormFlow<Command> & Record<string, unknown>
}
