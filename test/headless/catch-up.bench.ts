import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as sleep } from 'node:timers/promises'
import { describeDevice } from '@quorl/app-core/domains/identity/device'
import { createServerClock } from '@quorl/app-core/gateways'
import { asRecord, bytesToB64, bytesToHex, didKey, sessionAddr } from '@quorl/app-core/lib'
import { decodeMessage, type Message } from '@quorl/app-core/lib/proto'
import { signDeviceCert } from '@quorl/crypto-app-sdk'
import { type PhoneAccount, startServiceNetwork } from '@quorl/dev-network'
import { runMigrations } from '@quorl/persistence/migrations'
import { createDesktopAvatarFileSystem } from '@quorl/platform-desktop/files'
import { createDesktopSqlDriver } from '@quorl/platform-desktop/sql'
import { start } from '../../packages/app-core/src/domains/message/chat/receive/testing/installation.ts'
import { memoryStorage } from '../../packages/app-core/src/domains/message/chat/session/testing/storage.ts'
import {
  createReceiveFloor,
  FLOOR_BATCH,
} from '../../packages/platform-desktop/src/sql/testing/receive-floor.ts'
import { testEncryption } from '../../packages/platform-desktop/src/storage/testing/encryption.ts'
import { createWakuTransport } from '../../packages/platform-desktop/src/waku/transport.ts'
import { requireData } from '../../src/main/account/data/index.ts'
import { createDesktopStorage } from '../../src/main/desktop/storage/index.ts'
import { type BenchRow, median } from '../../tools/bench/compare.ts'
import { openWindowless } from './windowless.ts'

const PEERS = 50
const TEXTS = 10_000
const ROUNDS = 3
const SET_KEY = `PRAGMA key = "x'${'5a'.repeat(32)}'"`
const TEXT = 'Shall we meet at the station at seven, or is that too early for you?'

/** As stores answer it. */
function toJson(message: Message): string {
  const {
    messageId,
    hlc,
    messageContent,
    sender,
    receiver,
    messageHash = new Uint8Array(),
  } = message
  return JSON.stringify({
    messageContent: bytesToB64(messageContent),
    sender: bytesToB64(sender),
    receiver: bytesToB64(receiver),
    timestamp: `${message.timestamp}`,
    serverTimestamp: `${message.timestamp}`,
    messageHash: bytesToB64(messageHash),
    messageType: 'MESSAGE_TYPE_MESSAGE',
    messageId: {
      senderDeviceId: bytesToB64(messageId?.senderDeviceId ?? new Uint8Array()),
      senderSeq: `${messageId?.senderSeq}`,
    },
    hlc: { physicalTime: `${hlc?.physicalTime}`, logicalCounter: hlc?.logicalCounter },
  })
}

/** Questions about accounts, which are answered alike each time. */
const STEADY = ['/v1/devices', '/v1/swarm-lookup']

/** A store without a way to it: each conversation's messages, by its address. */
function createStore() {
  const logs = new Map<string, string[]>()
  const answers = new Map<string, Promise<string>>()
  const logOf = (address: string) => logs.get(address) ?? []

  function pageOf(body: Readonly<Record<string, unknown>>): string {
    const log = logOf(String(body.sessionId))
    const from = Number(asRecord(body.startToPullIndex).at ?? 0)
    const end = Math.min(log.length, from + Number(body.limit))
    const messages = log.slice(from, end).join()
    return `{"messages":[${messages}],"maxPullIndex":{"at":${end}},"reachedEnd":${end === log.length}}`
  }

  return {
    keep(messages: readonly Message[]): void {
      for (const message of messages) {
        const address = bytesToB64(sessionAddr(message.sender, message.receiver))
        const log = logOf(address)
        log.push(toJson(message))
        logs.set(address, log)
      }
    },
    /** What it does not know itself, it asks the network once. */
    async fetch(...[url, init]: Parameters<typeof fetch>): Promise<Response> {
      const path = new URL(String(url)).pathname
      const body = String(init?.body)
      if (path === '/v1/messages') return new Response(pageOf(JSON.parse(body)))
      if (!STEADY.includes(path)) return fetch(url, init)
      const answer = answers.get(path + body) ?? fetch(url, init).then((reply) => reply.text())
      answers.set(path + body, answer)
      return new Response(await answer)
    },
  }
}

/** A relay that takes everything at once. Until all have met, it brings that to whom it is for. */
function createRelay() {
  const listeners = new Map<string, (payload: Uint8Array) => Promise<void>>()
  const done = async () => {}

  async function publish(_: string, payload: Uint8Array): Promise<void> {
    await listeners.get(bytesToHex(decodeMessage(payload).receiver))?.(payload)
  }
  const connection = { start: done, stop: done, subscribe: done, unsubscribe: done, publish }
  return { listeners, createWaku: () => createWakuTransport(() => connection) }
}

/** Somebody whose only device is this phone. */
async function sessionOf({ did, ik, signer, grant, device: keys }: PhoneAccount) {
  const cert = signDeviceCert(ik, keys, did)
  const labels = {
    deviceLabel: () => '',
    deviceFormFactor: () => '',
    installTagB64: async () => '',
  }
  const { session } = await describeDevice({ did, keys, signer, cert, grant }, labels)
  return session
}

/**
 * The shipped program, with the real files and database. Only the messages' network is at hand, so
 * that it costs nothing.
 */
async function createScene(directory: string) {
  const net = await startServiceNetwork()
  const me = net.phone.createAccount()
  const profile = join(directory, 'profile')
  const newcomer = await openWindowless({ services: net.services, profile })
  await newcomer.signIn((code) => void net.phone.endorse(me, code))
  await newcomer.close()
  net.state.accounts.get(me.did)?.devices.delete(me.device.deviceId)

  const store = createStore()
  const { listeners, createWaku } = createRelay()
  const program = await openWindowless({
    services: net.services,
    storage: createDesktopStorage(profile, testEncryption(), 'linux'),
    createSqlDriver: () =>
      createDesktopSqlDriver({ directory: join(profile, 'account-databases') }),
    network: { clock: createServerClock(), fetch: store.fetch, createWaku },
    avatars: { fileSystem: createDesktopAvatarFileSystem(join(profile, 'avatars'), store.fetch) },
    mediaDirectory: join(profile, 'chat-media'),
    fileDirectory: join(profile, 'quorl-file-media'),
  })
  const { messages } = program.core()
  const data = requireData(program.findData, program.core(), program.owner.session())
  const until = async (check: () => boolean) => {
    while (!check()) await sleep(5)
  }
  await until(() => data.connection() === 'connected')

  const db = await createDesktopSqlDriver({ directory }).open('peers.db')
  await db.execAsync(SET_KEY)
  await runMigrations(db, { searchableText: (text) => text })
  const { getPrekeyBundle, storeGetAccountIK, storeListDevices } = program.login.engine
  const accounts = { getPrekeyBundle, storeGetAccountIK, storeListDevices }
  const peers: Awaited<ReturnType<typeof start>>[] = []
  for (let i = 0; i < PEERS; i++) {
    const account = net.phone.createAccount()
    const storage = memoryStorage()
    const peer = await start(
      { accounts, stored: [] },
      {
        session: await sessionOf(account),
        db,
        dbWrite: (task) => task(),
        storage: () => storage,
      },
    )
    listeners.set(didKey(account.did), peer.hear)
    store.keep([decodeMessage(await peer.send(me.did, 'hello'))])
    await messages.pullPeerNow(account.did)
    messages.sendMessage(messages.addConversation(account.did), 'hi')
    await until(() => peer.log.merged.includes('hi'))
    peers.push(peer)
  }
  listeners.clear()
  await db.closeAsync()

  async function close(): Promise<void> {
    await program.close()
    await net.close()
  }
  return { me, peers, store, messages, data, close }
}

async function timeOf(work: () => unknown): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

export default async function bench(): Promise<BenchRow[]> {
  const { info, log, warn } = console
  console.info = console.log = console.warn = () => {}
  const directory = mkdtempSync(join(tmpdir(), 'quorl-catch-up-'))
  const { me, peers, store, messages, data, close } = await createScene(directory)
  const leastWork = createReceiveFloor(directory, TEXT, { wrapped: true })
  const figures: number[] = []
  const floors: number[] = []
  const stalls: number[] = []

  async function countRows(): Promise<number> {
    const db = data.database.getAccountDb()
    const count = 'SELECT count(*) AS rows FROM message'
    return (await db?.getFirstAsync<{ rows: number }>(count))?.rows ?? 0
  }

  for (let round = 1; round <= ROUNDS; round++) {
    const missed: Message[] = []
    for (let i = 0; i < TEXTS; i++) {
      missed.push(decodeMessage(await peers[i % PEERS].send(me.did, TEXT)))
    }
    store.keep(missed)

    const delays = monitorEventLoopDelay({ resolution: 1 })
    await new Promise(setImmediate)
    delays.enable()
    figures.push(
      await timeOf(async () => {
        await messages.syncOffline({ afterCurrent: true })
        await data.messages.flushWrites()
        const shown = await countRows()
        if (shown !== 2 * PEERS + round * TEXTS) throw new Error(`${shown} texts are shown`)
      }),
    )
    delays.disable()
    stalls.push(delays.max / 1e6)
    await messages.settleReceipts(10_000)
    floors.push(
      await timeOf(() => {
        for (let i = 0; i < TEXTS; i += FLOOR_BATCH) leastWork.receive()
      }),
    )
  }

  leastWork.close()
  await close()
  rmSync(directory, { recursive: true })
  Object.assign(console, { info, log, warn })
  return [
    {
      measured: `${TEXTS} missed texts from ${PEERS} people, from the stores to the rows`,
      noticed: 'catching up',
      target: 5,
      figure: median(figures),
      floor: median(floors),
    },
    {
      measured: `the longest stall meanwhile, beside ${FLOOR_BATCH} texts of the floor`,
      noticed: 'catching up',
      target: 5,
      figure: median(stalls),
      floor: (median(floors) * FLOOR_BATCH) / TEXTS,
    },
  ]
}
