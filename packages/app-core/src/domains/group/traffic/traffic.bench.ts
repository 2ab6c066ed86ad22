/*
 * Measures how long a member of large groups takes to catch up on missed messages and to send a
 * text. The scene holds one real group device whose gateways answer from memory, and fills its
 * logs with messages signed and encrypted as other members would. Each round fills a log outside
 * the timing, then times the pull including the writes to storage. The catching up with texts is
 * set beside a bare floor of receiving, receipts beside as many texts, and sending to 500 members
 * beside sending to three.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { generateAccountIk, generateSignerKey, signGrant } from '@quorl/crypto-app-sdk'
import { type BenchRow, compare, median } from '../../../../../../tools/bench/compare.ts'
import {
  createReceiveFloor,
  FLOOR_BATCH,
} from '../../../../../platform-desktop/src/sql/testing/receive-floor.ts'
import { genGk } from '../../../crypto/index.ts'
import {
  createAccountGateway,
  createServiceClient,
  type MessageGateway,
} from '../../../gateways/index.ts'
import { gatewaysOver } from '../../../gateways/testing/gateways.ts'
import {
  activate,
  asNumber,
  bytesToB64,
  bytesToHex,
  didKey,
  hexToBytes,
} from '../../../lib/index.ts'
import {
  decodeMessage,
  encodeGroupBundle,
  type Message,
  MSG_TYPE,
} from '../../../lib/proto/index.ts'
import { createDisk } from '../../../storage/testing/disk.ts'
import { createDeviceEnrollment } from '../../identity/device/index.ts'
import { createMessageDeps, createMessageEngine } from '../../message/chat/runtime/index.ts'
import { memoryStorage } from '../../message/chat/session/testing/storage.ts'
import { createInstallation } from '../../message/testing/account.ts'
import { buildGroupBundle, buildGroupReceiptBundle } from './bundle.ts'
import { privacyTransport } from './privacy-transport.ts'
import { createGroupDevice } from './testing/device.ts'
import { addressOf, groupWireMessage } from './wire-message.ts'

const MEMBERS = 500
const EPOCHS = 50
const TEXTS = 10_000
const RECEIPTS = 500
const ROUNDS = 3
const TEXT = 'Shall we meet at the station at seven, or is that too early for you?'
const NORMAL = '0a'.repeat(16)
const PRIVACY = '0b'.repeat(16)
/** With three members. */
const SMALL = '0c'.repeat(16)

/**
 * Filled with one repeated byte, so whoever needs a key can work it out from the epoch: epoch 0
 * gives bytes of 1, epoch 50 bytes of 51. Epochs must stay below 255, or the byte wraps round.
 */
const keyOf = (epoch: number) => new Uint8Array(32).fill(epoch + 1)
/**
 * Spreads the messages evenly over epochs 1 to 50. Of 10,000 texts, 0 to 199 fall into epoch 1,
 * text 200 starts epoch 2 and text 9,999 gets epoch 50. An index equal to all would give 51, for
 * which the device has no key.
 */
const epochOf = (index: number, all: number) => 1 + Math.floor((index * EPOCHS) / all)

/**
 * Holds secret keys as well as public ones, because the bench has to sign and seal in the name of
 * each member.
 */
interface Member {
  readonly did: string
  readonly deviceIdHex: string
  readonly signerSk: string
  readonly signerPub: string
  readonly grant: ReturnType<typeof signGrant>
  readonly accountIkPub: string
  readonly gk: ReturnType<typeof genGk>
}

function createMember(_: unknown, index: number): Member {
  // Index 0 gives a DID that ends in 1 after zeros, while the device id below is padded with the
  // digit d. Both are 32 hex digits and yet differ, so a mix-up of the two would not go unnoticed.
  const did = `did:vq:${(index + 1).toString(16).padStart(32, '0')}`
  const ik = generateAccountIk()
  const signer = generateSignerKey()
  const signerPub = bytesToHex(signer.publicKey)
  return {
    did,
    deviceIdHex: (index + 1).toString(16).padStart(32, 'd'),
    signerSk: bytesToHex(signer.secretKey),
    signerPub,
    grant: signGrant(ik, signerPub, did),
    accountIkPub: bytesToHex(ik.publicKey),
    gk: genGk(),
  }
}

/** As stores answer it. */
function toJson(message: Message, messageType = message.messageType ?? 0) {
  const { messageId, hlc } = message
  // Bytes turn into base64 and the large numbers into decimal strings, so turning them back is
  // part of the pull that is timed.
  return {
    messageContent: bytesToB64(message.messageContent),
    sender: bytesToB64(message.sender),
    receiver: bytesToB64(message.receiver),
    timestamp: `${message.timestamp}`,
    serverTimestamp: `${message.timestamp}`,
    messageType: `${messageType}`,
    messageId: {
      senderDeviceId: bytesToB64(messageId?.senderDeviceId ?? new Uint8Array()),
      senderSeq: `${messageId?.senderSeq}`,
      groupId: bytesToB64(messageId?.groupId ?? new Uint8Array()),
    },
    hlc: { physicalTime: `${hlc?.physicalTime}`, logicalCounter: hlc?.logicalCounter },
    ackMarks: message.ackMarks?.map(({ senderDeviceId, watermarkSeq }) => ({
      senderDeviceId: bytesToB64(senderDeviceId),
      watermarkSeq: `${watermarkSeq}`,
    })),
  }
}

type Stored = ReturnType<typeof toJson>

async function timeOf(work: () => unknown): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

/** A member of two groups of 500, whose store is at hand and costs nothing. */
async function createScene(directory: string) {
  const members = Array.from({ length: MEMBERS }, createMember)
  const [me] = members
  // Keyed by didKey on both sides, so a lookup does not depend on how the DID is written.
  const byAccount = new Map(members.map((member) => [didKey(member.did), member]))
  const files = createDisk()
  const { kv, secure } = memoryStorage(files)
  const deps = createMessageDeps()
  deps.configureMessageDeps({ kv, secure })
  const clock = { now: 1_700_000_000_000 }
  // Both logs only grow. A position in them is the pull index, so entries must never be removed or
  // reordered.
  const logs = { [NORMAL]: [] as Stored[], [PRIVACY]: [] as Stored[] }
  const ofNormal = bytesToB64(addressOf(NORMAL))
  const services = createServiceClient({
    kv,
    restUrls: async () => [],
    bumpSync() {},
    loadDeviceSession: async () => null,
  })
  const roster = members.map(({ did }, index) => ({
    groupId: NORMAL,
    memberRef: did,
    role: index === 0 ? ('owner' as const) : ('member' as const),
    joinedEpoch: 0,
    source: 'create',
    status: 'active' as const,
  }))
  // The spreads come first and the fixed answers after them, so that these win and the pull waits
  // for no network.
  const gateways = {
    ...createMessageEngine({ deps, services, accounts: createAccountGateway(services.store) }),
    ...gatewaysOver(services.store),
    serverTimeNow: () => clock.now,
    // Answers with the public half of the key that signed the member's grant, so the grant can be
    // checked against it.
    storeGetAccountIK: async (did: string) => ({
      accountIkPub: byAccount.get(didKey(did))?.accountIkPub ?? '',
      valid: true,
    }),
    resolveStoreForSession: async () => 'store',
    invalidateSwarmCache: async () => {},
    cachedGroupMembers: () => roster,
    cachedPrivacyRoster: () => [],
    getGroup: async () => null,
    checkGroupMember: async () => ({ isMember: true, status: 'active' as const }),
    checkPrivacyMember: async () => ({
      exists: true,
      status: 'active' as const,
      keyEpoch: EPOCHS,
    }),
    // Hands out pages of 50: from 0 come entries 0 to 49 and index 50, which the next request
    // starts from. For 10,000 texts reachedEnd turns true on the 200th page. A request at the end
    // gets an empty page that is also marked as the end.
    async pullMessages(...[, request]: Parameters<MessageGateway['pullMessages']>) {
      const { sessionId, startToPullIndex } = request
      const log = logs[sessionId === ofNormal ? NORMAL : PRIVACY]
      const from = asNumber(startToPullIndex?.at)
      const at = Math.min(log.length, from + 50)
      return { messages: log.slice(from, at), maxPullIndex: { at }, reachedEnd: at === log.length }
    },
  }
  // One listener for each topic: a second subscription to the same topic replaces the first.
  const listeners = new Map<string, (payload: Uint8Array) => unknown>()
  const transport = {
    state: 'connected',
    async publish(topic: string, payload: Uint8Array) {
      // Waits for the listener, so the promise of a publish covers the handling of the device's
      // own message. A topic that nobody listens to resolves at once.
      await listeners.get(topic)?.(payload)
    },
    subscribe(topic: string, take: (payload: Uint8Array) => unknown) {
      listeners.set(topic, take)
      return () => listeners.delete(topic)
    },
  }
  const { session } = await createDeviceEnrollment({
    deviceLabel: () => '',
    deviceFormFactor: () => '',
    installTagB64: async () => '',
    storeRevokeDevice: async () => ({}),
    serverTimeNow: () => clock.now,
  }).buildFirstDevice(generateAccountIk(), me.did)
  // The order of the spreads matters: the fields of member 0 replace those of the enrolled
  // session, so the device is the one that the roster and the account keys know.
  const device = await createGroupDevice({
    self: { ...session, ...me, deviceId: me.deviceIdHex },
    engine: gateways,
    gateways,
    files,
    installation: createInstallation(directory),
    clock,
    transport,
    sendPlaintext: async () => 1,
    isOnline: () => true,
    isFull: () => false,
  })
  const { all } = device
  // Holds 51 keys, for epochs 0 to 50, so each epoch that epochOf gives for these texts can be
  // opened.
  const ring = Array.from({ length: EPOCHS + 1 }, (_, epoch) => ({ epoch, key: keyOf(epoch) }))
  for (const groupId of [NORMAL, PRIVACY, SMALL]) {
    await all.putGroupKeys(me.did, groupId, ring)
    all.upsertMyGroup({ groupId, role: 'member', joinedAt: 1 })
  }
  // A privacy group also needs the member's own key pair and a conversation of that kind before
  // anything is pulled.
  await all.putGk(me.did, PRIVACY, me.gk)
  all.addGroupConversation(PRIVACY, 'quiet', 'privacy')
  all.setGroupMembers(NORMAL, roster)
  all.setGroupMembers(SMALL, roster.slice(0, 3))
  clock.now += 1000

  let count = 0
  // One counter serves all senders and both groups, so no sequence number comes twice; each
  // sender's numbers rise with gaps. The clock moves by a millisecond each time, so the order of
  // the calls is also the order in time.
  const place = () => {
    count++
    clock.now++
    return { seq: count, hlc: { l: clock.now, c: 0 }, ts: clock.now }
  }

  return {
    ...device,
    members,
    me,

    /** A text by one of the others. */
    normalText(index: number): void {
      // Goes round members 1 to 499 and never picks member 0, who is the receiver: index 0 and
      // index 499 both give member 1.
      const from = members[1 + (index % (MEMBERS - 1))]
      const at = place()
      const epoch = epochOf(index, TEXTS)
      // The sequence number goes into the signed bundle and, through the same place, into the wire
      // message, so the two agree.
      const bundle = buildGroupBundle(from, NORMAL, epoch, at.seq, keyOf(epoch), TEXT)
      const wire = {
        groupId: NORMAL,
        content: encodeGroupBundle(bundle),
        sender: hexToBytes(didKey(from.did)),
        device: hexToBytes(from.deviceIdHex),
      }
      logs[NORMAL].push(toJson(groupWireMessage(wire, at, { messageType: MSG_TYPE.TEXT })))
    },

    async privacyText(index: number): Promise<void> {
      const { gk } = members[1 + (index % (MEMBERS - 1))]
      const epoch = epochOf(index, TEXTS)
      // They wait in the store: the device's own transport would bring them before the pull.
      const transport = {
        state: 'connected',
        publish: async (_: string, payload: Uint8Array) => {
          // The published bytes are decoded again and stored in the form of a store's answer, like
          // the texts of the normal group.
          logs[PRIVACY].push(toJson(decodeMessage(payload)))
        },
      }
      // Each call takes its own place, so callers must await one text before making the next if
      // the log is to keep the order of the numbers.
      const send = { transport, gk, groupId: PRIVACY, ...place() }
      await privacyTransport.publishPrivacyGroupMessage(send, { epoch, key: keyOf(epoch) }, TEXT)
    },

    /** That one of the others has read a text of another one. */
    receipt(index: number): void {
      const from = members[1 + (index % (MEMBERS - 1))]
      const at = place()
      const wire = {
        groupId: NORMAL,
        content: encodeGroupBundle(buildGroupReceiptBundle(from, NORMAL, EPOCHS, at.seq)),
        sender: hexToBytes(didKey(from.did)),
        device: hexToBytes(from.deviceIdHex),
      }
      // The mark names the device of member 2 and reaches up to this receipt's own number. As all
      // numbers come from one counter, that covers each text which that member has sent so far.
      const read = { senderDeviceId: hexToBytes(members[2].deviceIdHex), watermarkSeq: at.seq }
      const header = { messageType: MSG_TYPE.READ, ackMarks: [read] }
      logs[NORMAL].push(toJson(groupWireMessage(wire, at, header)))
    },

    async pull(groupId: string): Promise<void> {
      await device.traffic.pullGroup(groupId)
      // The flush belongs to the timed work, so the figure includes writing. A flush that reports
      // failure throws, since an unwritten batch would look fast.
      if (!(await device.storage.flushWrites())) throw new Error('not written')
    },
  }
}

export default async function bench(): Promise<BenchRow[]> {
  const { info, log, warn } = console
  // Logging is silenced so that printing does not count in the times; the functions are kept to be
  // put back at the end.
  console.info = console.log = console.warn = () => {}
  const urls = { nameBaseUrl: '', proverBaseUrl: '', storeSwarm0Url: '', storeSwarm1Url: '' }
  activate(bench, { config: { ...urls, thresholdSrvName: null }, log: { trace() {} } })
  const directory = mkdtempSync(join(tmpdir(), 'quorl-groups-'))
  const scene = await createScene(directory)
  const leastWork = createReceiveFloor(directory, TEXT)
  const times = { normal: [], privacy: [], floor: [], receipts: [], few: [] } as Record<
    'normal' | 'privacy' | 'floor' | 'receipts' | 'few',
    number[]
  >
  // Gives undefined while the group has no chat, which the checks below count as 0 and so as a
  // failure.
  const shown = (groupId: string) =>
    scene.state.snapshot().find((chat) => chat.groupId === groupId)?.messages.length

  // Runs before the rounds, while neither group holds any received texts, so the two differ in
  // their number of members and not in their history.
  const sending = await compare({
    measured: `a text to ${MEMBERS} members, sent and shown, beside one to 3`,
    noticed: 'typing and sending',
    target: 1.5,
    run: () => scene.traffic.sendGroup(NORMAL, TEXT),
    floor: () => scene.traffic.sendGroup(SMALL, TEXT),
  })

  for (let round = 0; round < ROUNDS; round++) {
    // As after a start: the newest page alone.
    await scene.storage.loadChatForDid(scene.me.did)
    // Signing and encrypting happen here, outside timeOf, because they are the senders' work and
    // not the receiver's.
    for (let i = 0; i < TEXTS; i++) scene.normalText(i)
    times.normal.push(await timeOf(() => scene.pull(NORMAL)))
    for (let i = 0; i < RECEIPTS; i++) scene.receipt(i)
    times.receipts.push(await timeOf(() => scene.pull(NORMAL)))
    // As many texts as there were receipts, pulled from the same state of the group, give the
    // receipts something fair to be measured against.
    for (let i = 0; i < RECEIPTS; i++) scene.normalText(i)
    times.few.push(await timeOf(() => scene.pull(NORMAL)))
    // After the reload each round must show at least 10,000 + 500 texts. A pull that lost some
    // would be quicker, and its time would mean nothing.
    if ((shown(NORMAL) ?? 0) < TEXTS + RECEIPTS) throw new Error(`${shown(NORMAL)} are shown`)
    for (let i = 0; i < TEXTS; i++) await scene.privacyText(i)
    times.privacy.push(await timeOf(() => scene.pull(PRIVACY)))
    if ((shown(PRIVACY) ?? 0) < TEXTS) throw new Error(`${shown(PRIVACY)} are shown`)

    times.floor.push(
      await timeOf(() => {
        // One call to receive stands for a batch, so the loop steps by FLOOR_BATCH to cover the
        // same number of texts as the pulls.
        for (let i = 0; i < TEXTS; i += FLOOR_BATCH) leastWork.receive()
      }),
    )
  }
  // The floor is closed and the scene stopped before the directory goes, since both work with
  // files in it.
  leastWork.close()
  await scene.stop()
  rmSync(directory, { recursive: true })
  Object.assign(console, { info, log, warn })
  // Each figure is a median of the rounds, so a single slow round does not decide it: 900, 1,000
  // and 4,000 ms give 1,000.
  return [
    {
      measured: `${TEXTS} missed texts of a normal group with ${MEMBERS} members and ${EPOCHS} keys`,
      noticed: 'catching up',
      target: 5,
      figure: median(times.normal),
      floor: median(times.floor),
    },
    {
      measured: `${TEXTS} missed texts of a privacy group with as many`,
      noticed: 'catching up',
      target: 5,
      figure: median(times.privacy),
      floor: median(times.floor),
    },
    {
      measured: `${RECEIPTS} read receipts about others' texts, beside as many texts`,
      noticed: 'catching up',
      target: 0.1,
      figure: median(times.receipts),
      floor: median(times.few),
    },
    sending,
  ]
}
