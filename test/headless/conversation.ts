import { setTimeout as sleep } from 'node:timers/promises'
import type { ChatMessage } from '@quorl/app-core/domains/message'
import { asRecord, LOCAL_SYSTEM_DEV } from '@quorl/app-core/lib'
import { type PhoneAccount, type ServiceNetwork, startServiceNetwork } from '@quorl/dev-network'
import { expect, onTestFinished, vi } from 'vitest'
import { type AccountData, requireData } from '../../src/main/account/data/index.ts'
import { desktopCoreLog } from '../../src/main/desktop/log/index.ts'
import { createMachine, type Machine, type MachineOptions } from './machine.ts'
import { startProgram } from './program.ts'

const POLL_MS = 20
const PATIENCE_MS = 20_000

export async function network() {
  const net = await startServiceNetwork()
  onTestFinished(net.close)
  return net
}

/** Where its program was killed, the check goes on waiting and leaves no timer behind. */
export async function eventually(check: () => Promise<void>): Promise<void> {
  for (let waited = 0; ; waited += POLL_MS) {
    try {
      return await check()
    } catch (error) {
      if (waited >= PATIENCE_MS) throw error
      await sleep(POLL_MS)
    }
  }
}

/** What a person sees of a message; one that could not be received is a question mark. */
interface Line {
  readonly text: string
  readonly status: ChatMessage['status'] | null
}

const LINES = `SELECT CASE WHEN undecryptable THEN '?' ELSE search_text END AS text, status
  FROM message WHERE conv_id = (SELECT id FROM conversation WHERE peer_did = ?) AND from_me = ?
  ORDER BY order_l, order_c, order_dev = '${LOCAL_SYSTEM_DEV}', order_dev, order_seq`

export type Messenger = Awaited<ReturnType<typeof boot>>

interface Start {
  /** Who signs in, where nobody has yet. */
  readonly phone?: PhoneAccount
  /** Messages begin to pass once this has settled. */
  readonly firstScreen?: Promise<void>
}

/** The program of an account that is signed in, up but perhaps not connected yet. */
export async function boot(
  net: ServiceNetwork,
  machine: Machine,
  { phone, firstScreen }: Start = {},
) {
  const program = await startProgram(net, machine, { firstScreen })
  if (phone) await program.enroll(phone)
  const core = program.core()
  const { messages } = core
  const did = program.account()
  if (did === null) throw new Error('nobody is signed in')
  const data = requireData(program.findData, core, program.session())
  await data.ready
  const { database } = data

  /** What a restart would find. */
  const stored = <Row>(sql: string, ...values: (number | string)[]): Promise<Row[]> =>
    database.dbWrite(
      async () => (await database.getAccountDb()?.getAllAsync<Row>(sql, values)) ?? [],
    )

  const lines = (peerDid: string, fromMe: boolean): Promise<Line[]> =>
    stored(LINES, peerDid, Number(fromMe))

  return {
    did,
    deviceId: data.deviceId,
    disk: machine.disk,
    device: program.login.device,
    messages,
    data,
    stored,
    stop: program.stop,
    kill: machine.kill,

    /** Shows the text at once, and sends it in the background. */
    write: (peerDid: string, text: string): void =>
      messages.sendMessage(messages.addConversation(peerDid), text),
    received: (peerDid: string) => lines(peerDid, false),
    written: (peerDid: string) => lines(peerDid, true),

    /** How many texts are not known to have left, or are not shown yet. */
    async waiting(): Promise<number> {
      const [{ rows }] = await stored<{ rows: number }>(
        'SELECT (SELECT count(*) FROM outbox) + (SELECT count(*) FROM pending_inbound) AS rows',
      )
      return rows
    },

    /** How often texts that wait have failed. */
    async failures(): Promise<number> {
      const [{ retries }] = await stored<{ retries: number }>(
        'SELECT total(retry) AS retries FROM outbox',
      )
      return retries
    },

    /** Lets the pause before the next attempt pass at once. */
    async retryNow(): Promise<void> {
      await stored('UPDATE outbox SET next_at = 0')
      await messages.resumeOutbox()
    },

    /** When it hears what comes, and has fetched what came before. */
    async caughtUp(): Promise<void> {
      await eventually(async () => {
        // As whoever looks at the program does, where the machine was too busy for it to connect.
        if (data.connection() === 'failed') await messages.reconnect()
        expect(data.connection()).toBe('connected')
      })
      await messages.syncOffline({ afterCurrent: true })
    },
  }
}

async function open(...start: Parameters<typeof boot>): Promise<Messenger> {
  const messenger = await boot(...start)
  await messenger.caughtUp()
  return messenger
}

export async function join(
  net: ServiceNetwork,
  account: PhoneAccount = net.phone.createAccount(),
  options?: MachineOptions,
) {
  // Its phone would never answer, and be greeted with every text.
  net.state.accounts.get(account.did)?.devices.delete(account.device.deviceId)
  return { ...(await open(net, createMachine(options), { phone: account })), account }
}

/** The program starts again, on the same disk. */
export const comeBack = (
  net: ServiceNetwork,
  { disk }: Pick<Messenger, 'disk'>,
  options?: MachineOptions,
) => open(net, createMachine({ ...options, disk }))

export async function aliceAndBob(options?: MachineOptions) {
  const net = await network()
  const [alice, bob] = [await join(net, undefined, options), await join(net, undefined, options)]
  return { net, alice, bob }
}

/** Bob is back after his device has lost its sessions: nothing that Alice writes opens at first. */
export async function afterLostSessions() {
  const { net, alice, bob } = await aliceAndBob()
  alice.write(bob.did, 'hello')
  await areAll(alice, bob, 'delivered', ['hello'])
  await bob.stop()
  const { secrets } = bob.disk
  for (const key of secrets.keys()) if (key.startsWith('dr.')) secrets.delete(key)
  return { net, alice, bob: await comeBack(net, bob) }
}

/** Until the program ends, or `makeRoom`, its database refuses new rows of this table. */
export async function fillDisk(
  { database }: AccountData,
  table: 'message' | 'outbox' | 'pending_inbound',
) {
  const run = (sql: string) => database.dbWrite(async () => database.getAccountDb()?.execAsync(sql))
  await run(`CREATE TEMP TRIGGER no_room BEFORE INSERT ON ${table}
    BEGIN SELECT raise(ABORT, 'disk is full'); END`)
  return { makeRoom: () => run('DROP TRIGGER no_room') }
}

/** All messages in the stores, as they answer them. */
export const inStores = ({ state }: ServiceNetwork) =>
  [...state.logs.values()].flatMap(({ rows }) => rows.map(({ json }) => json))

/** How many sessions were begun, by a text or by a receipt. */
export function handshakes(net: ServiceNetwork): number {
  const keys = inStores(net).map(({ helloParams }) => asRecord(helloParams).spk)
  return new Set(keys.filter(Boolean)).size
}

/** The ids of others' texts as the engine hands them over, which rows would not show twice. */
export function handedOver(): () => string[] {
  const trace = vi.spyOn(desktopCoreLog, 'trace')
  onTestFinished(() => trace.mockRestore())
  return () =>
    trace.mock.calls
      .filter(([event, fields]) => event === 'rx.commit' && fields?.kind === '1v1')
      .map(([, fields]) => String(fields?.id))
}

export const arrive = (reader: Messenger, writer: Messenger, texts: string[]) =>
  eventually(async () => {
    const lines = await reader.received(writer.did)
    expect(lines.map(({ text }) => text)).toEqual(texts)
  })

export const areAll = (writer: Messenger, peer: Messenger, status: string, texts: string[]) =>
  eventually(async () =>
    expect(await writer.written(peer.did)).toEqual(texts.map((text) => ({ text, status }))),
  )
