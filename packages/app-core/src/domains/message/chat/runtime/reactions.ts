import {
  did16,
  type MessageGateway,
  type ServerClock,
  type StorePorts,
  u64BE,
} from '../../../../gateways/index.ts'
import {
  anchorFromLocalId,
  bytesToB64,
  bytesToHex,
  concat,
  groupAddr,
  hexToBytes,
  type JsonRecord,
  messageOf,
  sessionAddr,
} from '../../../../lib/index.ts'
import type { DeviceSession } from '../../../identity/device/index.ts'
import { type DecryptorDeps, parseReadable, type RealtimeIngress } from '../receive/index.ts'
import type { AccountGroups } from './account-groups.ts'
import type { Route } from './route.ts'

export interface ReactionPorts
  extends Pick<MessageGateway, 'listReactions' | 'parsePulled'>,
    Pick<StorePorts, 'resolveStoreForSession'>,
    Pick<ServerClock, 'serverTimeNow'>,
    Pick<RealtimeIngress, 'ingestStored'>,
    Pick<AccountGroups, 'mergeStoredGroupReaction'> {
  /** Null while no account runs. */
  deps(): DecryptorDeps | null
  sameAccount(session: DeviceSession): boolean
  waitForBlockList(session: DeviceSession): Promise<boolean>
}

/** Set by whoever shows the conversation, when the user leaves it. */
export interface Leave {
  readonly cancelled: boolean
}

const REACTION_RECHECK_MS = 10 * 60_000
const TARGETS_MAX = 40

/** Device and number in 24 bytes. In a privacy group the start of a signing key is the device. */
function wireIdOf(targetId: string, isPrivacy: boolean): Uint8Array | undefined {
  const anchor = anchorFromLocalId(targetId)
  if (!anchor) return
  const deviceHex = isPrivacy ? anchor.deviceHex.slice(0, 32) : anchor.deviceHex
  if (/^[0-9a-f]{32}$/i.test(deviceHex)) return concat(hexToBytes(deviceHex), u64BE(anchor.seq))
}

/**
 * Stores keep reactions apart from the pages of a conversation, so one that did not come live is
 * asked for by the message that it belongs to.
 */
export function createReactionReconciliation(ports: ReactionPorts) {
  const { serverTimeNow, sameAccount } = ports
  /** By conversation and message, for those that need not be asked for again yet. */
  const checkedAt = new Map<string, number>()

  function forgetOldChecks(): void {
    const now = serverTimeNow()
    for (const [key, at] of checkedAt) {
      if (Math.abs(now - at) >= REACTION_RECHECK_MS) checkedAt.delete(key)
    }
  }

  /** False where one waits for a key, which may come at any time. */
  async function merge(
    deps: DecryptorDeps,
    route: Route,
    reactions: readonly JsonRecord[],
  ): Promise<boolean> {
    if (!(route.privacyGroupId || route.groupId)) {
      await ports.ingestStored(deps, parseReadable(ports.parsePulled, reactions))
      return true
    }
    let isDone = true
    for (const reaction of reactions) {
      if (!sameAccount(deps.session)) return false
      const isMerged = await ports.mergeStoredGroupReaction(route, reaction).catch(logFailure)
      if (isMerged === false) isDone = false
    }
    return isDone
  }

  async function reconcile(route: Route, targetIds: readonly string[], leave: Leave) {
    const deps = ports.deps()
    const { peerDid = '', privacyGroupId } = route
    const groupId = privacyGroupId || route.groupId
    if (!deps || targetIds.length === 0 || !(groupId || peerDid)) return
    if (!(await ports.waitForBlockList(deps.session))) return
    const address = groupId
      ? groupAddr(hexToBytes(groupId))
      : sessionAddr(deps.self16, did16(peerDid))
    const base = await ports.resolveStoreForSession(address)
    const place = { addr: bytesToB64(address), scope: groupId ? 'g' : 's' } as const
    forgetOldChecks()

    for (const targetId of targetIds.slice(-TARGETS_MAX)) {
      if (leave.cancelled) return
      const key = `${bytesToHex(address)}|${targetId}`
      const target = wireIdOf(targetId, Boolean(privacyGroupId))
      if (!target || checkedAt.has(key)) continue
      // Before the request, so that a second look at the conversation meanwhile does not repeat it.
      checkedAt.set(key, serverTimeNow())
      try {
        const request = { targetMsgId: bytesToB64(target), ...place }
        const { reactions } = await ports.listReactions(base, request)
        const isDone = sameAccount(deps.session) && (await merge(deps, route, reactions))
        if (!isDone) checkedAt.delete(key)
      } catch (error) {
        checkedAt.delete(key)
        logFailure(error)
      }
      if (!sameAccount(deps.session)) return
    }
  }

  return {
    reactionCheckedAt: checkedAt as ReadonlyMap<string, number>,

    /** Fetches the reactions to the last of these messages, which are on the screen. Never fails. */
    reconcileReactions: (route: Route, targetIds: readonly string[], leave: Leave): Promise<void> =>
      reconcile(route, targetIds, leave).catch(logFailure),
  }
}

function logFailure(error: unknown): void {
  console.warn('[reactions] not fetched:', messageOf(error))
}
