import { generateDeviceKeys, signPayload } from '@quorl/crypto-app-sdk'
import {
  asList,
  asNumber,
  asRecord,
  asText,
  bytesToHex,
  hexToBytes,
  messageOf,
  type SerialQueue,
} from '../../../lib/index.ts'
import {
  type DeviceSession,
  type NextSignedPrekey,
  type PrekeyPair,
  type RetiredPrekey,
  toPair,
} from './device-session.ts'
import type { DeviceSessionManager } from './manager.ts'
import type { DeviceSessionPorts } from './ports.ts'
import { type NumberedPrekey, replaceRequest, replenishRequest, rotateRequest } from './requests.ts'
import { upkeepKeys } from './slots.ts'

const REPLENISH_COUNT = 5
const OPK_TARGET = 20
/**
 * With more one-time prekeys than this, the store gets a fresh set and the others are retired. Fresh
 * ones, because the store may have handed out any of the old ones already.
 */
const MAX_OPKS = 300
const DAY_MS = 24 * 3_600_000
const OPK_TOPUP_INTERVAL_MS = DAY_MS / 2
const SPK_ROTATE_MS = 7 * DAY_MS
/** As long as a first message can still open. */
const RETIRED_KEPT_MS = 14 * DAY_MS
const FIRST_ROTATED_SPK_ID = 2

/** A time in the future was written before the clock was corrected, and would stop the work. */
const isDue = (last: number, intervalMs: number, now: number) => Math.abs(now - last) >= intervalMs

const isRetired = (key: PrekeyPair | RetiredPrekey): key is RetiredPrekey => 'retiredAt' in key

/** `now` is a time that the store has just accepted: a wrong clock would cost keys still needed. */
const isKept = (now: number) => (key: PrekeyPair | RetiredPrekey) =>
  !isRetired(key) || now - key.retiredAt < RETIRED_KEPT_MS

export interface PrekeyStorage {
  /** The device as it is stored now. Fails unless it is in use. */
  storedVersionOf(session: DeviceSession): Promise<DeviceSession>
  changeKeys(
    session: DeviceSession,
    change: (stored: DeviceSession) => DeviceSession,
  ): Promise<void>
  loadDeviceSession(): Promise<DeviceSession | null>
}

type PrekeyUpkeep = Pick<
  DeviceSessionManager,
  'topUpOpksIfNeeded' | 'replenishOpks' | 'replaceOpksOnce' | 'rotateSpk' | 'maybeRotateSpk'
>

/**
 * Keeps the store in prekeys that others can start a session with. A key is held here before the
 * store hears of it and for as long as a message may come that was sealed to it.
 */
export function createPrekeyUpkeep(
  ports: DeviceSessionPorts,
  { storedVersionOf, changeKeys, loadDeviceSession }: PrekeyStorage,
  inTurn: SerialQueue,
): PrekeyUpkeep {
  const { kvGet, kvSet, serverTimeNow } = ports

  /** Numbers are never used again, even if the store never sees these. */
  async function takeNumbers(key: string, first: number, count: number): Promise<number> {
    const next = asNumber(await kvGet(key)) || first
    await kvSet(key, next + count)
    return next
  }

  async function makeOpks(stored: DeviceSession, count: number): Promise<NumberedPrekey[]> {
    const pairs = generateDeviceKeys(count).opks.map(toPair)
    const { nextOpkId } = upkeepKeys(stored.deviceId)
    const first = await takeNumbers(nextOpkId, stored.opks.length + 1, count)
    await changeKeys(stored, (held) => ({ ...held, opks: [...held.opks, ...pairs] }))
    return pairs.map(({ pub }, index) => ({ id: first + index, pub }))
  }

  async function replenish(session: DeviceSession, count: number): Promise<number> {
    const stored = await storedVersionOf(session)
    const batch = await makeOpks(stored, count)
    const request = replenishRequest(stored, serverTimeNow(), batch)
    return (await ports.storeReplenishOPK(stored.did, request)).opkTotal
  }

  async function topUp(session: DeviceSession): Promise<void> {
    const { lastTopUp } = upkeepKeys(session.deviceId)
    const now = serverTimeNow()
    if (!isDue(asNumber(await kvGet(lastTopUp)), OPK_TOPUP_INTERVAL_MS, now)) return

    const isShort = (total: number) => total > 0 && total < OPK_TARGET
    let total = await replenish(session, REPLENISH_COUNT)
    if (isShort(total)) {
      const current = await loadDeviceSession()
      if (current?.deviceId === session.deviceId) {
        total = await replenish(current, OPK_TARGET - total)
      }
    }
    // Written last: after a failure the next start tries again.
    await kvSet(lastTopUp, isShort(total) ? 0 : now)
    console.log(
      isShort(total)
        ? `[device] OPK 补后仍只有 ${total} 个(目标 ${OPK_TARGET}),下次启动继续补`
        : `[device] OPK 已补充,store 侧现有 ${total} 个`,
    )
  }

  /** The batch that a failure or a stop kept from the store, or a new one. */
  async function replacementBatch(stored: DeviceSession): Promise<readonly NumberedPrekey[]> {
    const { opkBatch } = upkeepKeys(stored.deviceId)
    const waiting = asList(await kvGet(opkBatch)) as readonly NumberedPrekey[]
    const held = new Set(stored.opks.map(({ pub }) => pub))
    if (waiting.length > 0 && waiting.every(({ pub }) => held.has(pub))) return waiting
    const batch = await makeOpks(stored, OPK_TARGET)
    await kvSet(opkBatch, batch)
    return batch
  }

  async function replaceOpks(session: DeviceSession): Promise<void> {
    const { opksReplaced, opkBatch } = upkeepKeys(session.deviceId)
    const stored = await storedVersionOf(session)
    const isFew = stored.opks.filter((key) => !isRetired(key)).length <= MAX_OPKS
    if (isFew && (await kvGet(opksReplaced))) return

    const batch = await replacementBatch(stored)
    const now = serverTimeNow()
    const { opkTotal } = await ports.storeReplaceOPK(stored.did, replaceRequest(stored, now, batch))
    const offered = new Set(batch.map(({ pub }) => pub))
    const retire = (key: PrekeyPair | RetiredPrekey) =>
      isRetired(key) || offered.has(key.pub) ? key : { ...key, retiredAt: now }
    await changeKeys(stored, (held) => ({
      ...held,
      opks: held.opks.filter(isKept(now)).map(retire),
    }))
    await ports.kvRemove(opkBatch)
    await kvSet(opksReplaced, true)
    console.log(`[device] OPK 已整批替换,store 侧现有 ${opkTotal || '?'} 个`)
  }

  async function makeSpk(stored: DeviceSession): Promise<NextSignedPrekey> {
    const { spk } = generateDeviceKeys(0)
    const ik = { secretKey: hexToBytes(stored.ikSk), publicKey: hexToBytes(stored.ikPub) }
    const sig = bytesToHex(signPayload(ik, spk.publicKey))
    const { nextSpkId } = upkeepKeys(stored.deviceId)
    const next = { id: await takeNumbers(nextSpkId, FIRST_ROTATED_SPK_ID, 1), ...toPair(spk), sig }
    await changeKeys(stored, (held) => ({ ...held, nextSpk: next }))
    return next
  }

  async function rotate(session: DeviceSession): Promise<void> {
    const stored = await storedVersionOf(session)
    const next = stored.nextSpk ?? (await makeSpk(stored))
    const now = serverTimeNow()
    await ports.storeRotateSPK(stored.did, rotateRequest(stored, now, next))
    await changeKeys(stored, ({ nextSpk: _, oldSpks = [], ...held }) => ({
      ...held,
      spkSk: next.sk,
      spkPub: next.pub,
      spkSig: next.sig,
      opks: held.opks.filter(isKept(now)),
      oldSpks: [{ sk: held.spkSk, pub: held.spkPub, retiredAt: now }, ...oldSpks].filter(
        isKept(now),
      ),
    }))
    await kvSet(upkeepKeys(stored.deviceId).lastRotation, now)
  }

  async function rotateIfDue(session: DeviceSession): Promise<void> {
    const { lastRotation } = upkeepKeys(session.deviceId)
    const last = await kvGet(lastRotation)
    const now = serverTimeNow()
    if (last === null) await kvSet(lastRotation, now)
    else if (isDue(asNumber(last), SPK_ROTATE_MS, now)) await rotate(session)
  }

  return {
    replenishOpks: (session, count = REPLENISH_COUNT) => inTurn(() => replenish(session, count)),

    topUpOpksIfNeeded: (session) =>
      inTurn(() => topUp(session)).catch((error) =>
        console.warn('[device] 主动补 OPK 失败(下次启动再试):', messageOf(error)),
      ),

    replaceOpksOnce: (session) =>
      inTurn(() => replaceOpks(session)).catch((error) =>
        console.warn(
          '[device] OPK 整批替换失败(下次启动再试):',
          asText(asRecord(error).status),
          messageOf(error),
        ),
      ),

    rotateSpk: (session) => inTurn(() => rotate(session)),

    maybeRotateSpk: (session) =>
      inTurn(() => rotateIfDue(session)).catch((error) =>
        console.warn('[device] SPK 轮换失败(忽略):', messageOf(error)),
      ),
  }
}
