import type {
  GroupGateway,
  InviteExpiryState,
  PrivacyGroupGateway,
  SigningSession,
} from '../../../../gateways/index.ts'
import {
  asRecord,
  bytesToHex,
  canonicalDid,
  messageOf,
  parsePrivacyInvite,
} from '../../../../lib/index.ts'
import type { PrivacyGroupIdentity } from '../../membership.ts'
import type { PrivacyGk, PrivacyInviteLinks } from '../../records/index.ts'
import { inviteFailure } from './invite-failure.ts'
import type { GroupInviteState } from './invite-state.ts'

/** One version of a group's invite, as one account sees it. */
export interface InviteExpiryTarget {
  readonly groupId: string
  readonly selfDid: string
  readonly privacy: boolean
  readonly ver: number
}

/** Who is signed in now. */
export interface InviteSession {
  requireSession(): Promise<Pick<SigningSession, 'did'>>
}

export interface InviteExpiryPorts
  extends InviteSession,
    GroupInviteStatePorts,
    Pick<GroupGateway, 'getInviteExpiry' | 'updateInviteExpiry'>,
    Pick<PrivacyGroupGateway, 'getPrivacyInviteExpiry' | 'updatePrivacyInviteExpiry'>,
    Pick<PrivacyGk, 'getGk'>,
    Pick<PrivacyInviteLinks, 'readPrivacyInviteLink'> {}

type GroupInviteStatePorts = Pick<
  GroupInviteState,
  'getGroupInviteExpiry' | 'setGroupInviteExpiry' | 'clearGroupInviteExpiry'
>

interface Job {
  readonly expiryMs: number
  readonly expectedRevision?: string
  /** Nothing where a newer one took its place. */
  readonly done: PromiseWithResolvers<InviteExpiryState | undefined>
}

interface Queue {
  readonly target: InviteExpiryTarget
  waiting?: Job
  /** After a failure, nobody knows what the store has until it was read again. */
  isReconciling: boolean
  ended: Promise<void>
}

export async function checkInviteAccount(
  { requireSession }: InviteSession,
  selfDid: string,
): Promise<void> {
  const { did } = await requireSession()
  if (canonicalDid(did) !== canonicalDid(selfDid)) throw inviteFailure('ERR_IDENTITY_CHANGED')
}

/** When the saved link ends, as it says itself. */
export const endOfInviteLink = (link: string | undefined): number | undefined =>
  parsePrivacyInvite(link)?.expiry

function checkRequest({ groupId, ver }: InviteExpiryTarget, expiryMs: number): void {
  const isSound = groupId && Number.isInteger(ver) && ver > 0
  if (isSound && Number.isSafeInteger(expiryMs) && expiryMs >= 0) return
  throw inviteFailure('ERR_INVALID_INVITE_EXPIRY')
}

export type GroupInviteExpiry = ReturnType<typeof createGroupInviteExpiry>

/**
 * Changes until when invites hold. Of several changes of one invite, the first is sent, then the last
 * one. A change that somebody else made meanwhile is never overwritten unseen.
 */
export function createGroupInviteExpiry(ports: InviteExpiryPorts) {
  const queues = new Map<string, Queue>()

  async function identityFor({
    selfDid,
    groupId,
  }: InviteExpiryTarget): Promise<PrivacyGroupIdentity> {
    const gk = await ports.getGk(selfDid, groupId)
    if (!gk) throw inviteFailure('MISSING_PRIVACY_KEY')
    await checkInviteAccount(ports, selfDid)
    return gk
  }

  async function readPrivacy(
    { selfDid, groupId }: InviteExpiryTarget,
    gk: PrivacyGroupIdentity,
  ): Promise<{ read: InviteExpiryState; originalExpiry?: number }> {
    const read = await ports.getPrivacyInviteExpiry(groupId, gk)
    if (read.originalExpiry !== undefined || read.ver === 0) return { read, ...read }
    const owner = bytesToHex(gk.sign.publicKey)
    const link = await ports.readPrivacyInviteLink(selfDid, groupId, read.ver, owner)
    return { read, originalExpiry: endOfInviteLink(link) }
  }

  async function refreshGroupInviteExpiry(target: InviteExpiryTarget): Promise<InviteExpiryState> {
    const { selfDid, groupId, privacy } = target
    await checkInviteAccount(ports, selfDid)
    const { read, originalExpiry } = privacy
      ? await readPrivacy(target, await identityFor(target))
      : { read: await ports.getInviteExpiry(groupId, selfDid), originalExpiry: undefined }
    ports.setGroupInviteExpiry(selfDid, groupId, { ...read, originalExpiry })
    return read
  }

  async function send(
    target: InviteExpiryTarget,
    { expiryMs, expectedRevision }: Job,
  ): Promise<InviteExpiryState> {
    const { selfDid, groupId, privacy, ver } = target
    await checkInviteAccount(ports, selfDid)
    const current =
      ports.getGroupInviteExpiry(selfDid, groupId, ver) ?? (await refreshGroupInviteExpiry(target))
    if (current.ver !== ver) throw inviteFailure('ERR_INVITE_VERSION_CHANGED')
    const { revision } = current
    if (expectedRevision !== undefined && expectedRevision !== revision) {
      throw inviteFailure('ERR_INVITE_CONFLICT', 'ERR_INVITE_CONFLICT')
    }
    const change = [groupId, ver, revision, expiryMs] as const
    const saved = privacy
      ? await ports.updatePrivacyInviteExpiry(...change, await identityFor(target))
      : await ports.updateInviteExpiry(...change, selfDid)
    if (!saved.found || saved.ver !== ver || BigInt(saved.revision) <= BigInt(revision)) {
      throw inviteFailure('ERR_INVALID_SAVED_EXPIRY')
    }
    ports.setGroupInviteExpiry(selfDid, groupId, saved)
    return saved
  }

  async function reconcile(queue: Queue, error: unknown): Promise<void> {
    const { selfDid, groupId, ver, privacy } = queue.target
    queue.isReconciling = true
    queue.waiting?.done.reject(error)
    queue.waiting = undefined
    const { code, status } = asRecord(error)
    const what = { groupId, ver, privacy, code, status, message: messageOf(error) }
    console.warn('[group-invite-expiry] 保存失败，重新核对', what)
    ports.clearGroupInviteExpiry(selfDid, groupId, ver)
    try {
      await refreshGroupInviteExpiry(queue.target)
    } catch (failure) {
      const again = { groupId, message: messageOf(failure) }
      console.warn('[group-invite-expiry] 重新读取失败', again)
    }
  }

  async function drain(key: string, queue: Queue): Promise<void> {
    for (let job = queue.waiting; job; job = queue.waiting) {
      queue.waiting = undefined
      try {
        job.done.resolve(await send(queue.target, job))
      } catch (error) {
        await reconcile(queue, error)
        job.done.reject(error)
      }
    }
    queues.delete(key)
  }

  return {
    refreshGroupInviteExpiry,

    /** Gives nothing where a newer change took this one's place. */
    async saveGroupInviteExpiry(
      request: InviteExpiryTarget,
      expiryMs: number,
      expectedRevision?: string,
    ): Promise<InviteExpiryState | undefined> {
      checkRequest(request, expiryMs)
      const target = { ...request, selfDid: canonicalDid(request.selfDid) }
      const { selfDid, groupId, ver, privacy } = target
      const key = [selfDid, groupId, ver, privacy].join('|')
      const job: Job = { expiryMs, expectedRevision, done: Promise.withResolvers() }

      const queue = queues.get(key)
      if (queue?.isReconciling) throw inviteFailure('ERR_INVITE_REFRESHING')
      if (queue) {
        queue.waiting?.done.resolve(undefined)
        queue.waiting = job
      } else {
        const started: Queue = {
          target,
          waiting: job,
          isReconciling: false,
          ended: Promise.resolve(),
        }
        queues.set(key, started)
        started.ended = drain(key, started)
      }
      return await job.done.promise
    },

    /** Until no change of the group's invites is on its way. */
    async waitForGroupInviteExpiry(ownDid: string, groupId: string): Promise<void> {
      const selfDid = canonicalDid(ownDid)
      const running = () =>
        [...queues.values()].filter(
          ({ target }) => target.selfDid === selfDid && target.groupId === groupId,
        )
      for (let open = running(); open.length > 0; open = running()) {
        await Promise.all(open.map(({ ended }) => ended))
      }
    },
  }
}
