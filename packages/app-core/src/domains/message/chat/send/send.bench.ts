/*
 * Measures what the sender adds to the bare sealing of a text for a peer with four devices. The
 * sender runs with its real locks, sequences and clocks, over memory storage, a transport that
 * drops what it gets and fixed answers in place of the gateways. A first send during setup opens
 * the sessions, which both sides of the comparison then need.
 */
import {
  buildPreKeyBundle,
  generateAccountIk,
  generateDeviceKeys,
  sealEnvelope,
  signDeviceCert,
} from '@quorl/crypto-app-sdk'
import { type BenchRow, compare } from '../../../../../../../tools/bench/compare.ts'
import { hexToB64, hexToBytes, utf8 } from '../../../../lib/index.ts'
import { createDeviceEnrollment } from '../../../identity/device/index.ts'
import { createMessageDeps } from '../dependencies.ts'
import { createSessionLock, createSessionStore } from '../session/index.ts'
import { memoryStorage } from '../session/testing/storage.ts'
import { createConversationClocks } from './conversation-clocks.ts'
import { createPlaintextSender } from './plaintext-sender.ts'
import { createSequences } from './sequences.ts'
import { UNWATCHED } from './testing/unwatched.ts'

const [ALICE, BOB] = ['a', 'b'].map((digit) => `did:vq:${digit.repeat(32)}`)
const DEVICES = 4

const text = utf8('Shall we meet at the station at seven, or is that too early for you?')

async function createSender() {
  const ik = generateAccountIk()
  const { buildFirstDevice } = createDeviceEnrollment({
    deviceLabel: () => '',
    deviceFormFactor: () => '',
    installTagB64: async () => '',
    storeRevokeDevice: async () => ({}),
    serverTimeNow: Date.now,
  })
  const { session: self } = await buildFirstDevice(ik, ALICE)
  const bobs = Array.from({ length: DEVICES }, () => generateDeviceKeys())
  const deps = createMessageDeps()
  deps.configureMessageDeps(memoryStorage())
  // With any other state the sender would refuse to seal.
  const transport = { state: 'connected', async publish() {} }
  const sender = createPlaintextSender({
    ...deps,
    ...createSequences(deps),
    ...createConversationClocks(deps),
    withSessionLock: createSessionLock(),
    serverTimeNow: Date.now,
    // The own account has no devices in this list, so a text is sealed for Bob's four and nobody
    // else.
    storeListDevices: async (did) =>
      (did === BOB ? bobs : []).map(({ deviceId }) => ({
        deviceId: hexToB64(deviceId),
        signerPub: '',
        revoked: false,
      })),
    getPrekeyBundle: async () => ({
      accountIkPub: '',
      devices: bobs.map((device) => buildPreKeyBundle(device, signDeviceCert(ik, device, BOB))),
    }),
    session: () => self,
    // It has to be the same object each time: the sender compares it by identity before sealing
    // and again before publishing.
    transport: () => transport,
    ...UNWATCHED,
  })
  // Creates and saves the four sessions, so that handshakes stay out of the measured sends and the
  // store below has something to load.
  await sender.send(BOB, text)

  const store = createSessionStore(deps, self.ikPub)
  // The owner key must be the one that the sender saved under; sessions not found come back as
  // null and drop out in the filter below.
  const sessions = await Promise.all(
    bobs.map(({ deviceId }) => store.loadSession('b'.repeat(32), deviceId)),
  )
  return { ...sender, self, sessions: sessions.filter((session) => session !== null) }
}

export default async function bench(): Promise<BenchRow[]> {
  const { log } = console
  // The sender logs twice for each message, which would be measured too. The `finally` puts the
  // log back even when the setup fails.
  console.log = () => {}
  try {
    const { send, self, sessions } = await createSender()
    const signer = { secretKey: hexToBytes(self.signerSk), publicKey: hexToBytes(self.signerPub) }
    const row = await compare({
      measured: `send a text to ${DEVICES} devices, without storage and network`,
      noticed: 'typing and sending',
      target: 5,
      run: () => send(BOB, text),
      // The part no send can do without: sealing the same text for the same number of sessions,
      // with no device lookup, lock, number or saving.
      floor: () => sealEnvelope(text, sessions, signer, self.grant),
    })
    return [row]
  } finally {
    console.log = log
  }
}
