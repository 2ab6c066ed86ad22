/*
 * Keeps the join requests shown in the form and carries out the owner's answers, for one request
 * or the whole list. Reads, decisions and notices of change share a generation counter: a read
 * that finds it raised throws its rows away and is owed again. An owed read waits until no other
 * read or decision is under way. The view knows requests by token, and the table here leads back
 * to the ids that the data calls take.
 */
import type { ErrorCode } from '../../../../bridge/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import { createTokenTable } from '../../../ipc/index.ts'
import type { MembersFlow } from './members-form.ts'

type Decision = 'approve' | 'reject'

/** After these, what is left of a batch could only fail too. */
const HOPELESS: Readonly<Record<Decision, readonly ErrorCode[]>> = {
  approve: ['ERR_FORBIDDEN', 'ERR_GROUP_FULL'],
  reject: ['ERR_FORBIDDEN'],
}

const without = <T>(record: Readonly<Record<string, T>>, key: string): Record<string, T> =>
  Object.fromEntries(Object.entries(record).filter(([each]) => each !== key))

/** Those who want to join, and what the owner says to them. */
export function createJoinRequests(flow: MembersFlow, isLeaving: () => boolean) {
  const { data, tokens, change, checkOwner, view } = flow
  const applications = createTokenTable(tokens, 'application')
  /** Raised by whatever an answer that is still on its way does not know of. */
  let generation = 0
  // The read under way. Whoever calls `load` meanwhile waits for this one, so two reads never
  // overlap.
  let loading: Promise<void> | undefined
  /** The list has changed while it could not be read. */
  let isOwed = false

  // Only a running batch or an unanswered request counts; a failed answer does not hold back the
  // next read.
  const isPending = (): boolean =>
    view().batch.status === 'running' ||
    Object.values(view().requestOperations).some(({ status }) => status === 'pending')

  // Falls back on the rows from before a failed or unfinished load, and on an empty list when
  // there were none.
  function known() {
    const { requests } = view()
    return requests?.status === 'ready' ? requests.value : (requests?.previous ?? [])
  }

  async function read(): Promise<void> {
    const current = generation
    const isCurrent = () => !flow.isClosed() && current === generation
    try {
      checkOwner()
      const rows = await data.requests()
      // A read begun at generation 4 may still list a request that was decided during it. The
      // decision made it 5, so these rows are dropped and read again later.
      if (!isCurrent()) {
        isOwed = true
        return
      }
      checkOwner()
      // Tokens of requests that are gone are let go first; the states of their answers are
      // filtered out below.
      applications.keepOnly(new Set(rows.map(({ id }) => id)))
      const value = rows.map((row) => ({ ...row, id: applications.tokenOf(row.id) }))
      const listed = new Set(value.map(({ id }) => id))
      const operations = Object.entries(view().requestOperations)
      change({
        requests: { status: 'ready', value },
        requestOperations: Object.fromEntries(operations.filter(([id]) => listed.has(id))),
      })
    } catch (error) {
      // The failure of an outdated read is not shown.
      if (isCurrent()) flow.readFailed('requests', error)
    }
  }

  async function load(): Promise<void> {
    if (flow.isClosed() || isLeaving()) return
    // `loading` must be cleared before `loadIfOwed`, which does nothing while it is set.
    loading ??= read().finally(() => {
      loading = undefined
      loadIfOwed()
    })
    await loading
  }

  function loadIfOwed(): void {
    if (!isOwed || loading || isPending()) return
    // Cleared before the read starts, so that this read can owe another one if it is overtaken.
    isOwed = false
    void load()
  }

  function changed(): void {
    generation++
    isOwed = true
    loadIfOwed()
  }

  /** Never fails: gives the code of what went wrong. */
  async function decide(id: string, decision: Decision): Promise<ErrorCode | undefined> {
    try {
      checkOwner()
      const application = applications.idOf(id)
      if (application === undefined) throw new DesktopSessionError('ERR_INVALID_STATE')
      await data.decide(application, decision)
      if (flow.isClosed()) return
      flow.checkAccess()
      // The row is taken out here without a new read, so a read already on its way must not put it
      // back.
      generation++
      change({
        requests: { status: 'ready', value: known().filter((row) => row.id !== id) },
        requestOperations: without(view().requestOperations, id),
      })
      flow.update()
    } catch (error) {
      const code = flow.writeFailed(error)
      // Another device may have decided on it.
      if (code === 'ERR_INVALID_STATE') isOwed = true
      return code
    }
  }

  function requireReady() {
    checkOwner()
    const { requests } = view()
    if (requests?.status === 'ready') return requests.value
    throw new DesktopSessionError('ERR_INVALID_STATE')
  }

  return {
    isPending,
    load,

    /** Names and pictures come after the requests. */
    update(): void {
      const { requests } = view()
      if (requests?.status !== 'ready') return
      let isSame = true
      const value = requests.value.map((row) => {
        const id = applications.idOf(row.id)
        if (id === undefined) return row
        const look = data.applicantLook(id)
        // Rows that look the same are kept as they are, and the view changes only if at least one
        // differs.
        if (look.name === row.name && look.avatarUrl === row.avatarUrl) return row
        isSame = false
        return { ...row, ...look }
      })
      if (!isSame) change({ requests: { status: 'ready', value } })
    },
    changed,

    /** What is being read is of no use any more. */
    drop(): void {
      // The overtaken read asks for another, which `load` refuses once the form is closed or being
      // left.
      generation++
    },

    async decideOne(id: string, decision: Decision): Promise<void> {
      const rows = requireReady()
      const { batch, requestOperations } = view()
      // Different requests may be decided at the same time, but not the same one twice, nor any
      // during a batch.
      if (batch.status === 'running' || requestOperations[id]?.status === 'pending') {
        throw new DesktopSessionError('ERR_BUSY')
      }
      if (!rows.some((row) => row.id === id)) throw new DesktopSessionError('ERR_ARGUMENT')
      // Set before the first wait, so that a second answer to the same request finds it pending.
      change({ requestOperations: { ...requestOperations, [id]: { status: 'pending' } } })
      const code = await decide(id, decision)
      if (code) {
        const failed = { status: 'failed', error: { code } } as const
        // The view is read again, as other answers may have changed it during the wait.
        change({ requestOperations: { ...view().requestOperations, [id]: failed } })
      }
      loadIfOwed()
    },

    async decideAll(action: Decision): Promise<void> {
      const rows = requireReady()
      if (isPending()) throw new DesktopSessionError('ERR_BUSY')
      if (rows.length === 0) throw new DesktopSessionError('ERR_INVALID_STATE')
      // The batch covers the rows shown at its start; requests that arrive later are left out.
      const total = rows.length
      const failed: { id: string; error: { code: ErrorCode } }[] = []
      let done = 0
      change({ batch: { status: 'running', action, total, done } })
      for (const { id } of rows) {
        const code = await decide(id, action)
        if (flow.isClosed()) return
        if (code) failed.push({ id, error: { code } })
        done++
        change({ batch: { status: 'running', action, total, done } })
        // Say the third of five approvals finds the group full after two successes: `done` is 3,
        // one failed and `succeeded` is 2. The last two are not tried and appear in neither
        // figure.
        if (code && HOPELESS[action].includes(code)) break
      }
      const succeeded = done - failed.length
      change({ batch: { status: 'finished', action, succeeded, failed } })
      // Must follow the finished state, because a running batch holds back owed reads.
      loadIfOwed()
    },
  }
}
