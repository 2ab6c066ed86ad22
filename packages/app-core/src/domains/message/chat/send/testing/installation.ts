/*
 * Builds both ends of a conversation for tests on a development network: the program's sender on a
 * newly enrolled device, and a phone that opens what was sent. Payloads are collected in
 * `published`, and a test hands them to the phone itself. The phone takes its session from the
 * handshake in the first payload; its `answer` then works directly on the sender's stored session,
 * without a message over the transport.
 */
import {
  initRatchet,
  openEnvelope,
  type RatchetSession,
  ratchetDecrypt,
  ratchetEncrypt,
  x3dhRespond,
} from '@quorl/crypto-app-sdk'
import type { PhoneAccount, ServiceNetwork } from '@quorl/dev-network'
import { createAccountGateway, createPrekeyGateway } from '../../../../../gateways/index.ts'
import { signIn } from '../../../../../gateways/testing/signed-in.ts'
import { bytesToHex } from '../../../../../lib/index.ts'
import { decodeBundle, decodeMessage } from '../../../../../lib/proto/index.ts'
import { createDeviceEnrollment } from '../../../../identity/device/index.ts'
import { publishRequest } from '../../../../identity/device/requests.ts'
import { createMessageDeps } from '../../dependencies.ts'
import { createSessionLock, createSessionStore } from '../../session/index.ts'
import { memoryStorage } from '../../session/testing/storage.ts'
import { findWrapHello, initFromHello, wireBundleToSdk } from '../../wire/index.ts'
import { createConversationClocks } from '../conversation-clocks.ts'
import { createPlaintextSender, type PlaintextSenderPorts } from '../plaintext-sender.ts'
import { createSequences } from '../sequences.ts'
import { UNWATCHED } from './unwatched.ts'

/** The program's sender for a new device of the account, whose other device is the phone. */
export async function installation(
  net: ServiceNetwork,
  account: PhoneAccount = net.phone.createAccount(),
) {
  const { store, clock } = signIn(net, account)
  const { serverTimeNow } = clock
  const accounts = createAccountGateway(store)
  const enrollment = createDeviceEnrollment({
    ...accounts,
    serverTimeNow,
    deviceLabel: () => 'Desktop',
    deviceFormFactor: () => 'desktop',
    installTagB64: async () => '',
  })
  const { firstDevice, session } = await enrollment.buildFirstDevice(account.ik, account.did)
  // Makes the new device known to the network under the account, next to the phone; building it
  // comes first because the request is made from its session.
  await accounts.storePublishDevice(
    account.did,
    publishRequest(session, serverTimeNow(), firstDevice),
  )

  const storage = memoryStorage()
  const deps = createMessageDeps()
  deps.configureMessageDeps(storage)
  const published: Uint8Array[] = []
  // A test can change `state`: unless it is 'connected', a send without `captureEnvelope` fails
  // before anything is sealed, and `published` stays as it was.
  const transport = {
    state: 'connected',
    publish: async (_: string, payload: Uint8Array) => void published.push(payload),
  }
  const ports: PlaintextSenderPorts = {
    ...deps,
    ...accounts,
    ...createPrekeyGateway({ ...store, keyDiagnostic() {} }),
    ...createSequences(deps),
    ...createConversationClocks(deps),
    withSessionLock: createSessionLock(),
    serverTimeNow,
    session: () => session,
    transport: () => transport,
    ...UNWATCHED,
  }
  // The parts that the sender itself works with are handed out too, and `sessions` is built over
  // the same `deps`, so a test can look at what a send has saved and change it.
  return {
    ...createPlaintextSender(ports),
    account,
    session,
    ports,
    transport,
    published,
    storage,
    sessions: createSessionStore(deps, session.ikPub),
  }
}

export type Installation = Awaited<ReturnType<typeof installation>>

/** The account's phone at the other end of the sender's messages. */
export function phoneOf({ did, device }: PhoneAccount, sender: PhoneAccount) {
  // Kept from one payload to the next, so one phone object must open them all: a new one fails
  // with 'no session' on a payload that carries no handshake.
  let session: RatchetSession | undefined

  function open(payload: Uint8Array): Uint8Array {
    const bundle = decodeBundle(decodeMessage(payload).messageContent)
    const hello = findWrapHello(bundle, device.deviceId)
    // The sender repeats the handshake until it has been answered. The second payload may carry it
    // again, and starting over would lose the place in the chain that the first one led to.
    if (hello && !session) {
      const { sk } = x3dhRespond(device, initFromHello(hello))
      session = initRatchet({ role: 'responder', sk, selfDh: device.spk })
    }
    if (!session) throw new Error('no session')
    const sealed = wireBundleToSdk(bundle, device.deviceId)
    return openEnvelope(sealed, session, bytesToHex(sender.ik.publicKey))
  }

  return {
    open,
    read: (payload: Uint8Array): string => new TextDecoder().decode(open(payload)),

    /** Makes the sender's session go on under another key, as the first message back does. */
    async answer({ sessions }: Pick<Installation, 'sessions'>): Promise<void> {
      if (!session) throw new Error('no session')
      // The content does not matter, since the decrypted text is thrown away; what counts is the
      // header, which moves the sender's session on.
      const { header, ct } = ratchetEncrypt(session, new Uint8Array(32))
      // Owner and device as the sender's store knows them: the last 32 characters of the DID, then
      // the device id.
      const place = [did.slice(-32), device.deviceId] as const
      const theirs = await sessions.loadSession(...place)
      if (!theirs) throw new Error('the sender has no session')
      // Changes `theirs` in place, so it must be saved afterwards, or the next send would go on
      // from the old state.
      ratchetDecrypt(theirs, header, ct)
      await sessions.saveSession(...place, theirs)
    },
  }
}
