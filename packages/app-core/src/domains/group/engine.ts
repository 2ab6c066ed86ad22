import type { DeviceSession } from '../identity/device/index.ts'
import type { MessageEngine, RelayService } from '../message/chat/runtime/index.ts'
import type { PublishPort } from '../message/chat/send/index.ts'

/** What the accounts of the program share, of which it has one at a time. */
type SharedEngine = Pick<
  MessageEngine,
  | 'chatKv'
  | 'serverTimeNow'
  | 'nextSeq'
  | 'noteSent'
  | 'advanceSendHlc'
  | 'advanceRecvHlc'
  | 'loadCursor'
  | 'saveCursor'
  | 'pullMessages'
  | 'parseMsgType'
  | 'resolveStoreForSession'
  | 'invalidateSwarmCache'
  | 'storeGetAccountIK'
  | 'storeListDevices'
  | 'timing'
>

type AccountEngine = Pick<
  RelayService,
  | 'session'
  | 'sameAccount'
  | 'transport'
  | 'connected'
  | 'deps'
  | 'waitForBlockList'
  | 'sendPlaintext'
  | 'sendAccountSyncNotice'
  | 'pullPeerNow'
>

export interface GroupConnection extends PublishPort {
  subscribe(topic: string, take: (payload: Uint8Array) => unknown): () => void
}

/**
 * The engine that carries what groups send. The account's device is `session()`, its connection
 * `transport()`, and one account is written to by `sendPlaintext`. Ask at every use: the first two
 * are null while no account runs, and after a wait `sameAccount` tells whether it is still that one.
 *
 * Numbers are taken with `nextSeq`, by device or, in privacy groups, by signing key. Own messages
 * that come back from a store go to `noteSent`: otherwise a disk that was put back from a copy gives
 * their numbers out again.
 */
export interface GroupEngine extends SharedEngine, Omit<AccountEngine, 'deps' | 'transport'> {
  deps(): object | null
  transport(): GroupConnection | null
}

/** The account's runtime is given its groups, so they are made before it. */
export const createGroupEngine = (
  shared: SharedEngine,
  runtime: () => AccountEngine,
): GroupEngine => ({
  ...shared,
  session: () => runtime().session(),
  sameAccount: (session) => runtime().sameAccount(session),
  transport: () => runtime().transport(),
  connected: () => runtime().connected(),
  deps: () => runtime().deps(),
  waitForBlockList: (...gate) => runtime().waitForBlockList(...gate),
  sendPlaintext: (...message) => runtime().sendPlaintext(...message),
  sendAccountSyncNotice: (...notice) => runtime().sendAccountSyncNotice(...notice),
  pullPeerNow: (peerDid) => runtime().pullPeerNow(peerDid),
})

/** The device that signs a message to a normal group. */
export interface GroupSender
  extends Pick<DeviceSession, 'did' | 'signerSk' | 'signerPub' | 'grant'> {
  readonly deviceIdHex: string
}

export const groupSenderOf = (session: DeviceSession): GroupSender => {
  const { did, deviceId, signerSk, signerPub, grant } = session
  return { did, deviceIdHex: deviceId, signerSk, signerPub, grant }
}
