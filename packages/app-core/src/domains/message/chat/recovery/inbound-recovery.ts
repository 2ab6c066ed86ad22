import { bytesToHex, didKey, messageOf } from '../../../../lib/index.ts'
import { MSG_TYPE } from '../../../../lib/proto/index.ts'
import type { DeviceSession, DeviceSessionManager } from '../../../identity/device/index.ts'
import type { JournalStore, MessageDeps, PendingInboundItem } from '../dependencies.ts'
import { encodeReceipt } from '../receipts/index.ts'
import {
  type DecryptorDeps,
  giveUpOn,
  type InboundJournal,
  isCountable,
  isFrom,
  isHeldUp,
  isReceipt,
  isTerminal,
  type LossPorts,
  placeOwed,
  type RealtimeIngress,
  type ReceivedMessage,
  receivedFrom,
  retryDue,
} from '../receive/index.ts'
import type { PlaintextSender } from '../send/index.ts'
import type { SessionLock } from '../session/index.ts'
import { hasWrapForDevice, isAnyCallMessageType } from '../wire/index.ts'
import { type RetryPorts, retryPendingFor } from './pending-retry.ts'

export interface RecoveryPorts
  extends RetryPorts,
    LossPorts,
    Pick<InboundJournal, 'mergeGuarded'>,
    Pick<RealtimeIngress, 'fireDelivered'>,
    Pick<DeviceSessionManager, 'replenishOpks'>,
    Pick<MessageDeps, 'chatDiag'> {
  withSessionLock: SessionLock
  /** Null while no account runs. */
  deps(): DecryptorDeps | null
  sameAccount(session: DeviceSession): boolean
  openJournal(ownerDid: string): JournalStore | null
  isPersistReady(): boolean
  pullPeer(peerDid: string): Promise<void>
  /** In some seconds, and ever more rarely for as long as `hasHeldUp` says so. */
  pullLater(peerDid: string): void
  sendPlaintext: PlaintextSender['send']
}

/** So many messages in a row that the session should have opened show that it is broken. */
const RT_FAIL_MAX = 2
const FAILED_TRIES = 3
const REHANDSHAKE_MS = 30_000

/** A receipt without marks: it carries the handshake, and nobody sees it. */
const HANDSHAKE_ONLY = encodeReceipt([])

const logUntold = (error: unknown): void =>
  console.warn('[relay-service] 主动重握手失败(忽略):', messageOf(error))

const seqsOf = (rows: readonly PendingInboundItem[]): string => rows.map(({ seq }) => seq).join()

/** What sessions are judged by: people's messages and what belongs to them. */
const isContent = ({ self16 }: DecryptorDeps, message: ReceivedMessage): boolean =>
  !isReceipt(message) &&
  message.messageType !== MSG_TYPE.GROUP_READ &&
  !isAnyCallMessageType(message.messageType) &&
  !isFrom(message, self16)

const shouldHaveOpened = (deps: DecryptorDeps, message: ReceivedMessage): boolean =>
  isContent(deps, message) &&
  hasWrapForDevice(message.bundle, deps.selfDevKeys.deviceId) &&
  isCountable(message.failReason)

export type InboundRecovery = ReturnType<typeof createInboundRecovery>

/**
 * Notices when what a peer's device sends no longer opens, and starts a new session with it. The
 * messages in between are tried again for two weeks, and shown as missing meanwhile.
 */
export function createInboundRecovery(ports: RecoveryPorts) {
  const { chatDiag, sameAccount, openJournal, isPersistReady, withSessionLock } = ports
  /** All by account and device of the sender. */
  const rehandshakeAt = new Map<string, number>()
  const escapeRounds = new Map<string, number>()
  const frontierFails = new Map<string, Set<number>>()
  /** By own account: who still seals for a session that is gone here, as nobody could tell them. */
  const untold = new Set<string>()
  const keyOf = (accountHex: string, deviceHex: string): string => `${accountHex}|${deviceHex}`

  /** Gives each device of the account that has no session a new one. */
  async function greet({ session, selfDidHex }: DecryptorDeps, accountHex: string): Promise<void> {
    const key = keyOf(selfDidHex, accountHex)
    const peerDid = `did:vq:${accountHex}`
    try {
      if (!sameAccount(session)) throw new Error('send account changed')
      const options = { messageType: MSG_TYPE.DELIVERED, forceInit: true }
      await ports.sendPlaintext(peerDid, HANDSHAKE_ONLY, options)
      untold.delete(key)
    } catch (error) {
      untold.add(key)
      if (sameAccount(session)) ports.pullLater(peerDid)
      throw error
    }
  }

  async function rehandshake(
    deps: DecryptorDeps,
    senderHex: string,
    deviceHex: string,
    round: number,
  ): Promise<void> {
    const { sessions, selfDidHex } = deps
    if (senderHex === selfDidHex) return
    const { state } = await sessions.readSession(senderHex, deviceHex)
    if (state === 'unavailable') return
    // Another session has come about meanwhile. One side alone starts anew, at first.
    if (state === 'have' && selfDidHex > senderHex && round < 2) return
    const key = keyOf(senderHex, deviceHex)
    const now = performance.now()
    if (now - (rehandshakeAt.get(key) ?? Number.NEGATIVE_INFINITY) < REHANDSHAKE_MS) return
    rehandshakeAt.set(key, now)
    await greet(deps, senderHex)
  }

  /** Each once: the user may delete what says that a message is missing. */
  async function showMissing(
    store: JournalStore,
    rows: readonly PendingInboundItem[],
  ): Promise<readonly PendingInboundItem[]> {
    const shown = rows.filter((row) => placeOwed(ports, row))
    if (shown.length > 0) await store.noteShown(shown.map(({ id }) => id)).catch(() => {})
    return shown
  }

  async function showOwedAsUnreceivable(
    { session }: DecryptorDeps,
    senderHex: string,
    deviceHex: string,
  ): Promise<void> {
    const store = openJournal(session.did)
    const rows = (await store?.listByDevice(senderHex, deviceHex).catch(() => [])) ?? []
    const owed = rows.filter(
      ({ plaintext, reason, tries }) => !plaintext && isCountable(reason) && tries >= FAILED_TRIES,
    )
    if (!store || owed.length === 0) return
    const shown = await showMissing(store, owed)
    const ctx = {
      sender: senderHex.slice(0, 8),
      device: deviceHex.slice(0, 8),
      owed: owed.length,
      shown: shown.length,
      seqs: seqsOf(owed),
    }
    chatDiag('receive', 'warn', '会话判死:欠账保留,回不来的显示为无法接收', { ctx })
  }

  /** Puts a broken session aside, where it may still open late messages, and starts a new one. */
  async function condemn(
    deps: DecryptorDeps,
    senderHex: string,
    deviceHex: string,
    reason: string,
  ): Promise<void> {
    try {
      // The gate stays as it is: it takes again whatever did not open.
      await withSessionLock(() => deps.sessions.retireSession(senderHex, deviceHex, deps.now()))
    } catch (error) {
      const text = '[relay-service] 会话判死但归档失败,本轮不重建(下次再判):'
      console.warn(text, messageOf(error))
      return
    }
    await showOwedAsUnreceivable(deps, senderHex, deviceHex)
    const key = keyOf(senderHex, deviceHex)
    const round = (escapeRounds.get(key) ?? 0) + 1
    escapeRounds.set(key, round)
    const device = `${senderHex.slice(0, 8)}/${deviceHex.slice(0, 8)}`
    console.warn(`[relay-service] 会话判死 ${device} round=${round}:`, reason)
    rehandshake(deps, senderHex, deviceHex, round).catch(logUntold)
  }

  /** False when another account has come in between. */
  async function retryDevice(
    deps: DecryptorDeps,
    store: JournalStore,
    peerDid: string,
    rows: readonly PendingInboundItem[],
  ): Promise<boolean> {
    const [{ senderHex, deviceHex }] = rows
    await deps.warmSenderKeys(rows.filter((row) => retryDue(row, deps.now())).flatMap(receivedFrom))
    const { recovered, stillPending, maxTries, hopeless } = await withSessionLock(() =>
      retryPendingFor(ports, deps, store, senderHex, deviceHex),
    )
    if (!sameAccount(deps.session)) return false
    if (hopeless.length > 0) {
      await showMissing(store, hopeless)
      const place = { peer: peerDid.slice(-8), device: deviceHex.slice(0, 8) }
      const ctx = { ...place, count: hopeless.length, seqs: seqsOf(hopeless) }
      const text = '收件箱:确认解不开的已停放,不再重解(仍在账上,14 天终局照旧)'
      chatDiag('receive', 'warn', text, { ctx })
    }
    if (recovered.length > 0) {
      if (!(await ports.mergeGuarded(deps, recovered))) return false
      ports.fireDelivered(deps, recovered)
      escapeRounds.delete(keyOf(senderHex, deviceHex))
    } else if (stillPending > 0 && maxTries >= FAILED_TRIES) {
      const reason = `pull: 欠 ${stillPending} 条,已试 ${maxTries} 次`
      await condemn(deps, senderHex, deviceHex, reason)
    }
    return true
  }

  return {
    /** Judges the session by a message that came live. */
    async noteRealtimeUndecryptable(deps: DecryptorDeps, message: ReceivedMessage): Promise<void> {
      const [senderHex, deviceHex] = [bytesToHex(message.sender), bytesToHex(message.deviceId)]
      const key = keyOf(senderHex, deviceHex)
      if (message.plaintext) {
        escapeRounds.delete(key)
        frontierFails.delete(key)
        return
      }
      if (!shouldHaveOpened(deps, message)) return
      // A late or repeated message need not open.
      const highWater = (await deps.sessions.loadPeerSeq(senderHex, deviceHex)) ?? -1
      if (message.seq <= highWater) {
        frontierFails.delete(key)
        return
      }
      const fails = new Set(frontierFails.get(key)).add(message.seq)
      frontierFails.set(key, fails)
      if (fails.size < RT_FAIL_MAX) return
      frontierFails.delete(key)
      const reason = `realtime: 连续 ${RT_FAIL_MAX} 条前沿内容解不开`
      await condemn(deps, senderHex, deviceHex, reason)
    },

    /** Told of each message from a store: whether the device's messages open again. */
    recovered(deps: DecryptorDeps, message: ReceivedMessage): void {
      if (!message.plaintext || !isContent(deps, message)) return
      escapeRounds.delete(keyOf(bytesToHex(message.sender), bytesToHex(message.deviceId)))
    },

    /** Tries what waits in a conversation again. Goes before every pull. */
    async retryPending(peerDid: string, deps: DecryptorDeps): Promise<void> {
      const peerHex = didKey(peerDid)
      if (untold.has(keyOf(deps.selfDidHex, peerHex))) await greet(deps, peerHex).catch(logUntold)
      const store = openJournal(deps.session.did)
      const rows = (await store?.listByPeer(peerDid).catch(() => [])) ?? []
      const waiting = rows.filter(({ plaintext }) => !plaintext)
      const devices = Map.groupBy(waiting, (row) => keyOf(row.senderHex, row.deviceHex))
      for (const own of devices.values()) {
        if (!store || !(await retryDevice(deps, store, peerDid, own))) return
      }
    },

    /** Whether something of the conversation may open, or the peer be told, at the next try. */
    async hasHeldUp(peerDid: string, deps: DecryptorDeps): Promise<boolean> {
      if (untold.has(keyOf(deps.selfDidHex, didKey(peerDid)))) return true
      const rows =
        (await openJournal(deps.session.did)
          ?.listByPeer(peerDid)
          .catch(() => [])) ?? []
      return rows.some(({ plaintext, reason }) => !plaintext && isHeldUp(reason))
    },

    /** Shows as missing what no store has any more. */
    async sweepTerminal(peerDid: string, deps: DecryptorDeps): Promise<void> {
      const store = isPersistReady() ? openJournal(deps.session.did) : null
      const rows = (await store?.listByPeer(peerDid).catch(() => [])) ?? []
      const ended = rows.filter((row) => isTerminal(row, deps.now()))
      if (!store || ended.length === 0) return
      await giveUpOn(ports, ended)
      await store.deleteMany(ended.map(({ id }) => id))
      const ctx = { peer: peerDid.slice(-8), count: ended.length, seqs: seqsOf(ended) }
      chatDiag('receive', 'warn', '收件箱终局:超过保留期,回不来的已显示为无法接收', { ctx })
    },

    /** The user asks for the messages of a conversation that could not be received. */
    async retryDecrypt(peerDid: string): Promise<void> {
      const deps = ports.deps()
      if (!deps) return
      try {
        const count = await ports.replenishOpks(deps.session)
        console.log('[relay-service] OPK 已补充:', count)
      } catch (error) {
        console.warn('[relay-service] 补 OPK 失败(忽略):', messageOf(error))
      }
      await ports.pullPeer(peerDid).catch((error) => {
        console.warn('[relay-service] 重拉失败:', messageOf(error))
      })
    },

    /** For when the engine starts. Whoever is to be told something waits for just that. */
    forget(): void {
      rehandshakeAt.clear()
      escapeRounds.clear()
      frontierFails.clear()
    },
  }
}
