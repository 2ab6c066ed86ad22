import {
  type Bundle,
  type InitMessage,
  initRatchet,
  isMissing,
  openEnvelope,
  type RatchetHeader,
  type RatchetSession,
  verifyGrant,
  verifyPayloadSig,
  x3dhRespond,
} from '@quorl/crypto-app-sdk'
import { bytesToHex } from '../../../../lib/index.ts'
import { MSG_TYPE } from '../../../../lib/proto/index.ts'
import type { ArchivedSession } from '../session/index.ts'
import {
  drHeaderForDevice,
  hasWrapForDevice,
  initFromHello,
  wireBundleToSdk,
} from '../wire/index.ts'
import type { DecryptorDeps, DeviceKeys } from './decryptor-deps.ts'
import { helloFor } from './handshake-origins.ts'
import type { FailReason, ParsedMessage } from './parsed-message.ts'
import type { PeerDevice } from './peer-device.ts'

/**
 * Anybody can publish a message whose every try takes a fifth of a second. One that has not opened
 * by then is tried again later, like all others that fail. Only the tries count: on a machine that
 * is busy, a message would otherwise fail before the first one.
 */
const MAX_OPENING_MS = 250

/** An earlier session is not tried with a message that is further ahead, unless it expects it. */
const MAX_LEAD_OF_ARCHIVED = 1000

export class OpenFailure extends Error {
  readonly reason: FailReason

  constructor(reason: FailReason, message: string) {
    super(message)
    this.reason = reason
  }
}

export interface Opened {
  readonly plaintext: Uint8Array
  /** By which session, for the log. */
  readonly how: string
  /** It begins a chain, and tells that the one before had messages which have not come. */
  readonly followsGap?: boolean
}

type Attempt = (session: RatchetSession) => Uint8Array | undefined

function attemptsAt(bundle: Bundle, accountIk: string): Attempt {
  let spentMs = 0
  return (session) => {
    if (spentMs > MAX_OPENING_MS) return
    const start = performance.now()
    try {
      return openEnvelope(bundle, session, accountIk)
    } catch {
      return
    } finally {
      spentMs += performance.now() - start
    }
  }
}

const isSigned = ({ grant, body, sigSigner }: Bundle, accountIk: string): boolean =>
  verifyGrant(grant, accountIk) && verifyPayloadSig(grant.signerPub, body, sigSigner)

/** The session that the handshake gives, once it has opened the message. */
function answer(
  init: InitMessage,
  { ik, spks, opks }: DeviceKeys,
  attempt: Attempt,
): { session: RatchetSession; plaintext: Uint8Array } | undefined {
  for (const spk of spks) {
    const { sk } = x3dhRespond({ ik, spk, opks }, init)
    const session = initRatchet({ role: 'responder', sk, selfDh: spk })
    const plaintext = attempt(session)
    if (plaintext) return { session, plaintext }
  }
}

function settleHandshake(device: PeerDevice): void {
  if (device.awaitsAnswer) device.changed.add('handshake')
  device.awaitsAnswer = false
}

/** The session that was in use goes into the archive. */
function use(device: PeerDevice, session: RatchetSession, id: string | undefined, at: number) {
  const { session: before, currentId, generation: gen, archived, changed } = device
  const others = archived.filter(({ s }) => s !== session)
  device.archived = before ? [{ id: currentId, gen, at, s: before }, ...others] : others
  device.session = session
  device.currentId = id
  settleHandshake(device)
  changed.add('session').add('archive')
  if (before) changed.add('generation')
}

/** The first message under a new ratchet key says how many were sealed under the last one. */
const endsChainEarly = (session: RatchetSession, header: RatchetHeader): boolean =>
  session.dhr !== null &&
  header.dhPub !== session.dhr &&
  header.pn > session.nr &&
  !isMissing(session, header)

/** Others need thousands of steps to find out that a message is not theirs. */
const expects = (session: RatchetSession, header: RatchetHeader): boolean =>
  session.dhr === header.dhPub || isMissing(session, header)

function likeliestFirst({ archived }: PeerDevice, header: RatchetHeader | null) {
  if (!header) return archived
  const isLikely = ({ s }: ArchivedSession) => expects(s, header)
  const others = header.n > MAX_LEAD_OF_ARCHIVED ? [] : archived.filter((each) => !isLikely(each))
  return [...archived.filter(isLikely), ...others]
}

/** The message belongs to an earlier session than the one in use. */
const isOfArchived = ({ session, archived }: PeerDevice, header: RatchetHeader | null): boolean =>
  header !== null &&
  session !== null &&
  !expects(session, header) &&
  archived.some(({ s }) => expects(s, header))

/**
 * A receipt never opens a session of its own accord. Where one does, the peer has given up what this
 * device sealed for it.
 */
const startsAnew = ({ messageType }: ParsedMessage, header: RatchetHeader | null): boolean =>
  messageType === MSG_TYPE.DELIVERED && header?.n === 0

/** Both sides may start at the same moment: then the smaller one's session stays. */
function keepsOwnSession(device: PeerDevice, { selfDidHex, selfDevKeys }: DecryptorDeps): boolean {
  const { awaitsAnswer, accountHex, deviceHex } = device
  const isSmaller = `${selfDidHex}|${selfDevKeys.deviceId}` < `${accountHex}|${deviceHex}`
  return awaitsAnswer && isSmaller
}

/** Tries the sessions with the sending device, and changes them as the message asks for. */
export function decryptEnvelope(
  device: PeerDevice,
  message: ParsedMessage,
  accountIk: string,
  deps: DecryptorDeps,
): Opened {
  const { session, highWater } = device
  const keys = deps.selfDevKeys
  const now = deps.now()
  if (!message.bundle.grant) throw new OpenFailure('forged', 'wire bundle 缺 grant')
  const bundle = wireBundleToSdk(message.bundle, keys.deviceId)
  // A sender seals one wrap for each device. More of them, which anybody can add, only take time.
  if (hasWrapForDevice(message.bundle, keys.deviceId)) bundle.wraps.length = 1
  const attempt = attemptsAt(bundle, accountIk)
  const header = drHeaderForDevice(message.bundle, keys.deviceId)
  const followsGap = session !== null && header !== null && endsChainEarly(session, header)
  const plaintext = session && !isOfArchived(device, header) && attempt(session)
  if (plaintext) {
    device.changed.add('session')
    settleHandshake(device)
    return { plaintext, how: '复用会话', followsGap }
  }

  if (!isSigned(bundle, accountIk)) throw new OpenFailure('forged', 'the sender did not sign it')

  const hello = helloFor(message, keys.deviceId)
  const isNewer = highWater !== 'unavailable' && message.seq > highWater
  for (const { id, gen, s } of likeliestFirst(device, header)) {
    const plaintext = attempt(s)
    if (!plaintext) continue
    device.changed.add('archive')
    // A text that overtook it has made the new session look like a crossing.
    const isAnswer = device.awaitsAnswer && gen === device.generation && startsAnew(message, header)
    if (!isAnswer && (!isNewer || hello)) return { plaintext, how: '归档会话' }
    use(device, s, id, now)
    return { plaintext, how: '归档会话转为当前会话' }
  }

  const fail = (text: string, reason: FailReason = session ? 'crypto' : 'no-session') =>
    new OpenFailure(reason, `decrypt: ${text}`)
  if (!hello) throw fail('当前与归档会话都解不开,且无本设备 init')
  if (session && highWater === 'unavailable') {
    throw fail('水位读不到,无法判断握手新旧,暂不处理', 'storage')
  }
  const origin = deps.handshakeOrigin(message, bundle.grant.signerPub, accountIk)
  if (origin === 'forged') throw new OpenFailure('forged', "the handshake is not the device's")
  if (origin === 'unknown') throw new OpenFailure('no-ik', "the device's certificate is not known")
  const init = initFromHello(hello)
  const { ekPub: id, opkPub } = init
  if (id === device.currentId || device.archived.some((entry) => entry.id === id)) {
    throw fail('该握手已应答过,对应会话解不开这条(密钥已消耗)')
  }
  if (opkPub && !keys.opks.some(({ publicKey }) => bytesToHex(publicKey) === opkPub)) {
    throw fail('初始消息指定的 OPK 在本设备不存在', 'opk-gone')
  }
  const answered = answer(init, keys, attempt)
  if (!answered) throw fail('握手解不开这条')
  const opened = (how: string): Opened => ({ plaintext: answered.plaintext, how })

  // What it wrote while it belonged to the account is shown, but nothing is ever sealed for it.
  if (origin === 'departed') return opened('a device that has left: no session kept')

  const isCrossing = !startsAnew(message, header) && keepsOwnSession(device, deps)
  if (session && (!isNewer || isCrossing)) {
    const entry = { id, gen: device.generation, at: now, s: answered.session }
    device.archived = [entry, ...device.archived]
    device.changed.add('archive')
    return opened(isNewer ? '交叉握手:保留本端会话,对端会话归档' : '旧消息的握手:建归档会话')
  }
  use(device, answered.session, id, now)
  return opened(session ? '据新 HELLO 重建会话(原会话归档)' : '首包建会话')
}
