/*
 * Registers this device's push binding for a privacy group. It gathers the member key, device tag,
 * push token, push key and home hint, compares them with the state kept from the last binding, and
 * signs and uploads a new one if that state no longer holds. Obstacles it expects travel as
 * Refusal and become a result in registerPrivacyBind, while other errors reach the caller. Tag and
 * state are stored per group address, and the tag is held in memory too.
 */
import { anonSign, type KeyPair } from '@quorl/crypto-app-sdk'
import { type PushGateway, u64BE } from '../../gateways/index.ts'
import {
  asNumber,
  asRecord,
  bytesToHex,
  concat,
  groupAddr,
  hexToBytes,
  messageOf,
  singleFlight,
  utf8,
} from '../../lib/index.ts'
import type { Kv } from '../../storage/index.ts'
import type { PushTokenCodec } from './push-token.ts'

const DAY_MS = 24 * 3_600_000
const BIND_TTL_MS = 30 * DAY_MS
const RENEW_BEFORE_MS = 3 * DAY_MS

export interface PrivacyPushPorts
  extends Pick<PushGateway, 'getPushKey' | 'putPushBind'>,
    Pick<PushTokenCodec, 'buildEncToken'> {
  readonly kvGet: Kv['get']
  readonly kvSet: Kv['set']
  randomBytes(length: number): Uint8Array
  /** On the servers' clock. */
  now(): number
  /** The account as a member of the group, whom nobody there knows. */
  getGk(did: string, groupId: string): Promise<{ readonly sign: KeyPair } | null>
  /** Null on a device that no push service reaches. */
  acquireToken(): Promise<{ readonly token: string } | null>
  /** The shard on which the account is at home. */
  resolveHomeHint(did: string): Promise<string>
  getDeviceId(did: string): Promise<string | null>
}

export type PushBindResult =
  | { readonly ok: true; readonly skipped: boolean; readonly ver: number }
  | { readonly ok: false; readonly reason: string; readonly retryable: boolean }

/**
 * An expected obstacle, together with whether a later try may help. Its message becomes the reason
 * in the result.
 */
class Refusal extends Error {
  readonly retryable: boolean

  constructor(reason: string, retryable: boolean) {
    super(reason)
    this.retryable = retryable
  }
}

async function attempt<T>(what: string, retryable: boolean, step: () => T | Promise<T>) {
  try {
    // The await matters: without it a rejected promise would leave this function uncaught and
    // never become a Refusal. A step that throws synchronously is caught here as well.
    return await step()
  } catch (error) {
    throw new Refusal(`${what}:${messageOf(error)}`, retryable)
  }
}

function checkLength(name: string, { length }: Uint8Array, expected: number): void {
  if (length !== expected) throw new Error(`[push] ${name} 需 ${expected}B,实为 ${length}B`)
}

/** What the member signs. Every field has a fixed width: other fields never give these bytes. */
export function pushBindPutCanonical(
  address: Uint8Array,
  signPub: Uint8Array,
  devTag: Uint8Array,
  ver: number,
): Uint8Array {
  // A wrong length throws a plain Error. As bind calls this outside attempt, it would reject the
  // registration instead of giving a result with a reason.
  checkLength('group_addr', address, 32)
  checkLength('sign_pub', signPub, 32)
  checkLength('dev_tag', devTag, 16)
  return concat(utf8('kestro:push-bind-put:v1'), address, signPub, devTag, u64BE(ver))
}

export type PrivacyPushBinding = ReturnType<typeof createPrivacyPushBinding>

/**
 * Has this device woken for its privacy groups. It has a name of its own in each of them, so that
 * nobody can tell that two members are one.
 */
export function createPrivacyPushBinding(ports: PrivacyPushPorts) {
  const tags = new Map<string, Uint8Array>()

  // Calls for one address must share a single read. Otherwise two first calls could each draw a
  // tag, and the second write would replace the one already handed out.
  const readTag = singleFlight(async (address: string): Promise<Uint8Array> => {
    const key = `push.devtag.v1.${address}`
    const stored = await ports.kvGet(key)
    // Upper-case digits are accepted and stay stored as they are. Anything but 32 hex digits
    // counts as no tag and is replaced.
    const isTag = typeof stored === 'string' && /^[0-9a-f]{32}$/i.test(stored)
    const tag = isTag ? hexToBytes(stored) : ports.randomBytes(16)
    if (!isTag) {
      // Written before the tag is remembered or returned, so a failed write hands out no tag that
      // a restart would lose.
      await ports.kvSet(key, bytesToHex(tag))
      console.log(`[push] 为隐私群 ${address.slice(0, 8)}… 生成新的 dev_tag`)
    }
    tags.set(address, tag)
    return tag
  })

  /** The same for as long as the installation lasts. */
  async function devTagFor(groupAddrHex: string): Promise<Uint8Array> {
    // Both spellings of an address must lead to the same map entry and the same stored key.
    const address = groupAddrHex.toLowerCase()
    return tags.get(address) ?? readTag(address)
  }

  async function bind(did: string, groupId: string): Promise<PushBindResult> {
    const gk = await ports.getGk(did, groupId)
    if (!gk) {
      const reason = `隐私群 ${groupId.slice(0, 8)}… 无本地 gk(尚未入群或钥未到),跳过`
      throw new Refusal(reason, false)
    }
    const rawGroupId = hexToBytes(groupId)
    const address = groupAddr(rawGroupId)
    const addressHex = bytesToHex(address)
    const devTag = await devTagFor(addressHex)

    const channel = await ports.acquireToken()
    if (!channel) throw new Refusal('无可用推送通道或取 token 失败', true)
    const { token } = channel
    // Both lookups run side by side. If either fails, the refusal carries the same prefix and the
    // message of that error.
    const [{ keyId, pubkey }, homeHint] = await attempt(
      '取推送公钥或 home 分片句柄失败',
      true,
      () => Promise.all([ports.getPushKey(did), ports.resolveHomeHint(did)]),
    )
    if (!homeHint) {
      throw new Refusal('home_hint 为空 —— push-service 将无从定位 home 分片', true)
    }

    const stateKey = `push.bind.state.v1.${addressHex}`
    const stored = await ports.kvGet(stateKey)
    const state = asRecord(stored)
    const now = ports.now()
    const end = asNumber(state.notAfter)
    // A binding lasts 30 days and is due with less than 3 left: on day 26 four remain and it
    // stays, on day 28 two remain and it is renewed. An end of 0 is never due.
    const isDue = end > 0 && end - now < RENEW_BEFORE_MS
    if (stored && state.token === token && state.keyId === keyId && !isDue) {
      return { ok: true, skipped: true, ver: asNumber(state.ver) }
    }

    // The first version is the time in seconds, so 1,700,000,000,000 ms gives 1,700,000,000; later
    // ones add 1. After a loss of the stored state the clock still gives a higher number, provided
    // there was less than one binding per second.
    const ver = stored ? asNumber(state.ver) + 1 : Math.floor(now / 1000)
    const notAfter = now + BIND_TTL_MS
    const deviceId = await ports.getDeviceId(did)
    if (!deviceId) throw new Refusal('取不到本机 device_id(无设备会话),无法封装 enc_token', false)
    const encToken = await attempt('封装 enc_token 失败', false, () =>
      ports.buildEncToken({ keyId, pubkey, did, deviceId, token }),
    )
    const signPub = gk.sign.publicKey
    const signed = pushBindPutCanonical(address, signPub, devTag, ver)
    await attempt('写入隐私群绑定失败', true, () =>
      ports.putPushBind({
        groupAddr: address,
        groupId: rawGroupId,
        signPub,
        devTag,
        encToken,
        homeHint,
        ver,
        notAfter,
        sigSigner: anonSign(gk.sign.secretKey, signed),
      }),
    )
    // Stored after the upload has succeeded. If the upload fails, the earlier state stays, and the
    // next call tries again instead of skipping.
    await ports.kvSet(stateKey, { token, keyId, ver, notAfter, at: now })
    console.log(`[push] 隐私群绑定已登记 group=${addressHex.slice(0, 8)}… ver=${ver}`)
    return { ok: true, skipped: false, ver }
  }

  async function registerPrivacyBind(did: string, groupId: string): Promise<PushBindResult> {
    try {
      return await bind(did, groupId)
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
      const { message: reason, retryable } = error
      console.warn(`[push] ${reason}`)
      return { ok: false, reason, retryable }
    }
  }

  return {
    devTagFor,
    pushBindPutCanonical,

    /** Does nothing while the group's binding is good for some days. */
    registerPrivacyBind,

    async registerAllPrivacyBinds(
      did: string,
      groupIds: readonly string[],
    ): Promise<Record<string, PushBindResult>> {
      const results: Record<string, PushBindResult> = {}
      // One group after another. A refusal is recorded and the loop goes on, but any other error
      // ends it, and the results so far are not returned.
      for (const groupId of groupIds) results[groupId] = await registerPrivacyBind(did, groupId)
      return results
    },
  }
}
