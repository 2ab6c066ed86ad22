import type { InitMessage, KeyPair, RatchetSession } from '@quorl/crypto-app-sdk'
import { didKey, hexToBytes } from '../../../../lib/index.ts'
import { MSG_TYPE } from '../../../../lib/proto/index.ts'
import type { MessageDeps } from '../dependencies.ts'
import { SessionStoreUnavailable } from '../session/index.ts'
import { initiateSession, sealBytes, type WrapTarget } from '../wire/index.ts'
import { encodeContent } from './outbound-message.ts'
import type { Outgoing } from './outgoing.ts'
import type { Prekeys, SendTarget } from './send-targets.ts'

/** A device that the message will be sealed for. */
interface Reached extends SendTarget {
  readonly session: RatchetSession
  /** There until the device has answered the handshake. */
  readonly init: InitMessage | null
  readonly isNew: boolean
}

export interface SealedContent {
  readonly content: Uint8Array
  readonly targets: readonly WrapTarget[]
}

const pairOf = (secretKey: string, publicKey: string): KeyPair => ({
  secretKey: hexToBytes(secretKey),
  publicKey: hexToBytes(publicKey),
})

/** Nothing is still being written when this fails: the lock is free a moment later. */
async function allSaved(writes: readonly Promise<void>[]): Promise<void> {
  await Promise.allSettled(writes)
  await Promise.all(writes)
}

async function reach(
  { chatKeyDiagnostic }: Pick<MessageDeps, 'chatKeyDiagnostic'>,
  { self, sessions, isToSelf, isReceipt, options }: Outgoing,
  prekeys: Prekeys,
  target: SendTarget,
): Promise<Reached | undefined> {
  const { ownerHex, deviceHex } = target
  const { state, session } = await sessions.readSession(ownerHex, deviceHex)
  if (state === 'unavailable') throw new SessionStoreUnavailable('send')
  if (session) {
    const init = await sessions.loadPendingInit(ownerHex, deviceHex, session)
    if (init) report('pending-handshake', '', init)
    return { ...target, session, init, isNew: false }
  }
  if (isReceipt && !options.forceInit) return

  const known = prekeys.get(ownerHex)
  // It had a session when the prekeys were read: sent now, the message would pass it by.
  if (!known) throw new SessionStoreUnavailable('send')
  const bundle = known.get(deviceHex)
  if (bundle) {
    const started = initiateSession({ ik: pairOf(self.ikSk, self.ikPub) }, bundle)
    report('new-handshake', bundle.spkPub, started.init)
    return { ...target, ...started, isNew: true }
  }
  if (isToSelf && options.messageType === MSG_TYPE.SYSTEM) {
    throw new Error('ERR_ACCOUNT_SYNC_DEVICE_KEY')
  }

  function report(event: string, spkPub: string, { opkPub }: InitMessage): void {
    chatKeyDiagnostic(event, { deviceId: deviceHex, spkPub, opks: opkPub ? [opkPub] : [] })
  }
}

/**
 * Seals the message for every target that has a session or can be given one. Runs under the session
 * lock. Nothing where none of the receiver's own devices could read it.
 */
export async function sealForTargets(
  deps: Pick<MessageDeps, 'chatKeyDiagnostic'>,
  outgoing: Outgoing,
  targets: readonly SendTarget[],
  prekeys: Prekeys,
): Promise<SealedContent | undefined> {
  const { self, sessions, peerDid, plaintext, trace } = outgoing
  const tried = await Promise.all(targets.map((target) => reach(deps, outgoing, prekeys, target)))
  const reached = tried.filter((device) => device !== undefined)
  if (!reached.some(({ ownerHex }) => ownerHex === didKey(peerDid))) return

  const wrapTargets = reached.map(({ deviceHex, init }) => ({
    deviceId: hexToBytes(deviceHex),
    ...(init && { init }),
  }))
  trace('sessions_ready', { count: reached.length })
  const sealed = sealBytes(
    plaintext,
    reached.map(({ session }) => session),
    pairOf(self.signerSk, self.signerPub),
    self.grant,
  )
  trace('encrypted')

  await allSaved(
    reached.flatMap(({ ownerHex, deviceHex, session, init, isNew }) =>
      isNew && init ? [sessions.savePendingInit(ownerHex, deviceHex, init, session)] : [],
    ),
  )
  // A key of a chain must never seal twice, so the message leaves only after this.
  await allSaved(
    reached.map(({ ownerHex, deviceHex, session }) =>
      sessions.saveSession(ownerHex, deviceHex, session),
    ),
  )
  trace('sessions_saved')
  return { content: encodeContent(sealed, wrapTargets), targets: wrapTargets }
}
