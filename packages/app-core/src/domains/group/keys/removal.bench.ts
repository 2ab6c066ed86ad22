import {
  buildPreKeyBundle,
  generateAccountIk,
  generateDeviceKeys,
  signDeviceCert,
} from '@quorl/crypto-app-sdk'
import { type BenchRow, compare } from '../../../../../../tools/bench/compare.ts'
import type { GroupMember } from '../../../gateways/index.ts'
import { hexToB64 } from '../../../lib/index.ts'
import { MSG_TYPE } from '../../../lib/proto/index.ts'
import { createDeviceEnrollment } from '../../identity/device/index.ts'
import { createMessageDeps } from '../../message/chat/runtime/index.ts'
import {
  createConversationClocks,
  createPlaintextSender,
  createSequences,
} from '../../message/chat/send/index.ts'
import { UNWATCHED } from '../../message/chat/send/testing/unwatched.ts'
import { createSessionLock } from '../../message/chat/session/index.ts'
import { memoryStorage } from '../../message/chat/session/testing/storage.ts'
import { createGroupKeyring } from '../records/index.ts'
import { NO_ANNOUNCEMENTS } from '../testing/between-devices.ts'
import { createKeyDistribution } from './distribution.ts'
import { createKeyDebts } from './key-debts.ts'
import { createKeyServing } from './serving.ts'

const MEMBERS = 500
const GROUP = '0a'.repeat(16)
const ALICE = `did:vq:${'a'.repeat(32)}`
const GONE = `did:vq:${'b'.repeat(32)}`

const others = Array.from({ length: MEMBERS - 1 }, (_, index) => ({
  did: `did:vq:${index.toString(16).padStart(32, '0')}`,
  device: generateDeviceKeys(),
}))

async function createOwner() {
  const ik = generateAccountIk()
  const { session: self } = await createDeviceEnrollment({
    deviceLabel: () => '',
    deviceFormFactor: () => '',
    installTagB64: async () => '',
    storeRevokeDevice: async () => ({}),
    serverTimeNow: Date.now,
  }).buildFirstDevice(ik, ALICE)
  const storage = memoryStorage()
  const deps = createMessageDeps()
  deps.configureMessageDeps(storage)
  const devicesOf = (did: string) => others.filter((other) => other.did === did)
  const engine = {
    ...deps,
    ...createSequences(deps),
    ...createConversationClocks(deps),
    ...UNWATCHED,
    withSessionLock: createSessionLock(),
    serverTimeNow: Date.now,
    storeListDevices: async (did: string) =>
      devicesOf(did).map(({ device }) => ({
        deviceId: hexToB64(device.deviceId),
        signerPub: '',
        revoked: false,
      })),
    getPrekeyBundle: async (did: string) => ({
      accountIkPub: '',
      devices: devicesOf(did).map(({ device }) =>
        buildPreKeyBundle(device, signDeviceCert(ik, device, did)),
      ),
    }),
    session: () => self,
    connected: () => true,
    transport: () => ({ state: 'connected', async publish() {} }),
  }
  const gateway = {
    getGroup: async () => null,
    rekeyGroup: async (_: string, epoch: number) => ({ newEpoch: epoch + 1 }),
    listMembers: async () =>
      others.map(
        ({ did }): GroupMember => ({
          groupId: GROUP,
          memberRef: did,
          role: 'member',
          status: 'active',
          joinedEpoch: 0,
          source: 'create',
        }),
      ),
  }
  const transport = engine.transport()
  const { send } = createPlaintextSender({ ...engine, transport: () => transport })
  const keyring = createGroupKeyring(storage.secure)
  const announcements = NO_ANNOUNCEMENTS
  const serving = createKeyServing({
    engine: { ...engine, sendPlaintext: send },
    keyring,
    announcements,
  })
  const keys = createKeyDistribution(
    { engine, gateway, keyring, announcements, groupState: { clearKeyRecovery() {} } },
    createKeyDebts(engine),
    serving,
  )
  return { send, keys }
}

export default async function bench(): Promise<BenchRow[]> {
  const { log } = console
  console.log = () => {}
  try {
    const { send, keys } = await createOwner()
    const key = new Uint8Array(56)
    let epoch = 2
    const row = await compare({
      measured: `give ${MEMBERS - 1} members a new key, beside as many single messages`,
      noticed: 'lively chats',
      target: 1.5,
      rounds: 5,
      run: () => keys.rotateGroupKeyAfterKick(GROUP, epoch++, GONE),
      async floor() {
        for (const { did } of others) await send(did, key, { messageType: MSG_TYPE.GROUP_KEY_DIST })
      },
    })
    return [row]
  } finally {
    console.log = log
  }
}
