import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { type PhoneAccount, type ServiceNetwork, startServiceNetwork } from '@quorl/dev-network'
import { requireData } from '../../src/main/account/data/index.ts'
import { projectConversations } from '../../src/main/features/conversations/conversation-list.ts'
import { createPairLogin } from '../../src/main/features/login/index.ts'
import { type BenchRow, median } from '../../tools/bench/compare.ts'
import { openWindowless } from './windowless.ts'

const CHATS = 1000
const SWITCHES = 20
const ROUNDS = 5
const MANY = { groups: 200, sessions: 2000 }
const FEW = { groups: 10, sessions: 10 }

type Program = Awaited<ReturnType<typeof openWindowless>>

const hex = (value: number): string => value.toString(16).padStart(32, '0')

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const begun = performance.now()
  await work()
  return performance.now() - begun
}

/** Two accounts live on this profile; the second one is signed in. */
async function settle(net: ServiceNetwork) {
  const profile = mkdtempSync(join(tmpdir(), 'quorl-accounts-'))
  const open = () => openWindowless({ services: net.services, profile })
  const program = await open()
  const { login, identity, owner } = program
  const [first, second] = [net.phone.createAccount(), net.phone.createAccount()]
  const endorse = (phone: PhoneAccount) => (code: string) => net.phone.endorse(phone, code)
  await program.signIn(endorse(first))
  const settings = login.settingsAuthorization(identity, owner.session())
  const page = createPairLogin(login.pairing(identity, settings))
  await program.signIn(endorse(second), page)
  await page.dispose()
  return { program, first, second, open, remove: () => rmSync(profile, { recursive: true }) }
}

async function listAll({ findData, core, owner }: Program): Promise<number> {
  const data = requireData(findData, core(), owner.session())
  await data.ready
  const { conversations } = projectConversations(core(), data)
  return conversations.status === 'ready' ? conversations.value.length : 0
}

async function expectChats(program: Program): Promise<void> {
  const count = await listAll(program)
  if (count !== CHATS) throw new Error(`${count} conversations are listed`)
}

async function switchTo({ login, identity }: Program, { did }: PhoneAccount): Promise<void> {
  const binding = await login.accounts.checkSavedDevice(did)
  if (binding === null || binding === 'unconfirmed') throw new Error('the device is not confirmed')
  await login.switchAccount(identity, binding)
}

function heap(): number {
  setFlagsFromString('--expose-gc')
  runInNewContext('gc')()
  return process.memoryUsage().heapUsed / 2 ** 20
}

async function switches(net: ServiceNetwork): Promise<BenchRow[]> {
  const { program, first, second, open, remove } = await settle(net)
  await program.until((messages) => messages.hasSynced()) // before that nobody may write
  for (let seq = 1; seq <= CHATS; seq++) {
    const dev = hex(seq)
    const ts = 1_700_000_000_000 + seq
    const message = { id: `${dev}:1`, text: 'hello', ts, order: { l: ts, c: 0, dev, seq } }
    program.core().messages.appendIncomingMessage(`did:vq:${dev}`, message)
  }
  await requireData(
    program.findData,
    program.core(),
    program.owner.session(),
  ).messages.flushWrites()
  const times: number[] = []
  const heaps: number[] = []
  for (let turn = 0; turn < SWITCHES; turn += 2) {
    await switchTo(program, first)
    const enter = async () => {
      await switchTo(program, second)
      await expectChats(program)
    }
    times.push(await timeOf(enter))
    heaps.push(heap())
  }
  await program.close()

  const starts: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    let started: Program | undefined
    const start = async () => {
      started = await open()
      await expectChats(started)
    }
    starts.push(await timeOf(start))
    await started?.close()
  }
  remove()
  return [
    {
      measured: `switching to an account with ${CHATS} chats, beside a start into it`,
      noticed: 'accounts',
      figure: median(times),
      floor: median(starts),
      target: 1.5,
    },
    {
      measured: `memory after ${SWITCHES} switches, beside that after 2`,
      noticed: 'memory',
      figure: heaps.at(-1) ?? 0,
      floor: heaps[0],
      unit: 'MiB',
      target: 1.2,
    },
  ]
}

/** How long it takes to remove an account that has kept so much. */
async function removal(net: ServiceNetwork, { groups, sessions }: typeof MANY): Promise<number> {
  const { program, first, remove } = await settle(net)
  const { login, storage } = program
  const account = first.did.slice(-32)
  const tag = (await login.device.deviceSessionForDid(first.did))?.ikPub.slice(0, 16)
  const secrets = [
    ...Array.from({ length: groups }, (_, group) => `groupkeys.${account}.${hex(group)}`),
    ...Array.from({ length: sessions }, (_, peer) => `dr.session.v1.${tag}.${hex(peer)}.${hex(1)}`),
  ]
  const text = 'x'.repeat(1000)
  await Promise.all(secrets.map((key) => storage.secureStorage.set(key, text)))
  const time = await timeOf(() => login.accounts.removeIdentity(first.did))
  if (await storage.secureStorage.get(secrets[0])) throw new Error('something is left')
  await program.close()
  remove()
  return time
}

export default async function accounts(): Promise<BenchRow[]> {
  const { info, log, warn } = console
  console.info = console.log = console.warn = () => {}
  const net = await startServiceNetwork()
  const rows = await switches(net)
  const [many, few]: number[][] = [[], []]
  for (let round = 0; round < ROUNDS; round++) {
    many.push(await removal(net, MANY))
    few.push(await removal(net, FEW))
  }
  await net.close()
  Object.assign(console, { info, log, warn })
  return [
    ...rows,
    {
      measured: `removing an account with ${MANY.groups} groups and ${MANY.sessions} sessions, beside ${FEW.groups} of each`,
      noticed: 'accounts',
      figure: median(many),
      floor: median(few),
      target: 5,
    },
  ]
}
