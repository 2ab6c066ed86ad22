import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type ServiceNetwork, startServiceNetwork } from '@quorl/dev-network'
import { requireData } from '../../src/main/account/data/index.ts'
import { projectConversations } from '../../src/main/features/conversations/conversation-list.ts'
import type { BenchRow } from '../../tools/bench/compare.ts'
import { openWindowless } from './windowless.ts'

const CHATS = 200
const ROUNDS = 20

type Program = Awaited<ReturnType<typeof openWindowless>>

const dataIn = ({ findData, core, owner }: Program) =>
  requireData(findData, core(), owner.session())

function addChats({ core }: Program): void {
  for (let seq = 1; seq <= CHATS; seq++) {
    const dev = seq.toString(16).padStart(32, '0')
    const ts = 1_700_000_000_000 + seq
    const message = { id: `${dev}:1`, text: 'hello', ts, order: { l: ts, c: 0, dev, seq } }
    core().messages.appendIncomingMessage(`did:vq:${dev}`, message)
  }
}

/** Of both kinds in turns. */
async function addGroups(program: Program): Promise<void> {
  const { groups, accountDid: ownerDid } = dataIn(program)
  await groups.ready()
  const picture = { uploadGroupAvatarUri: async (uri: string) => uri, onAvatarFailure() {} }
  for (let i = 0; i < CHATS; i++) {
    const groupId = groups.newGroupId()
    const form = { private: i % 2 === 0, ownerDid, groupId, name: `Group ${i}`, memberDids: [] }
    await groups.create(form, picture)
  }
}

/** An account that was signed in here, and what it takes until its conversations can be listed. */
async function prepare(net: ServiceNetwork, fill: (program: Program) => unknown) {
  const profile = mkdtempSync(join(tmpdir(), 'quorl-groups-start-'))
  const program = await openWindowless({ services: net.services, profile })
  const phone = net.phone.createAccount()
  await program.signIn((code) => net.phone.endorse(phone, code))
  await program.until((messages) => messages.hasSynced())
  await fill(program)
  await dataIn(program).messages.flushWrites()
  await program.close()

  return {
    async start(): Promise<number> {
      const firstScreen = new Promise<void>(() => {}) // the network comes after it
      const begun = performance.now()
      const started = await openWindowless({ services: net.services, profile, firstScreen })
      const data = dataIn(started)
      await data.ready
      const { conversations } = projectConversations(started.core(), data)
      const time = performance.now() - begun
      const count = conversations.status === 'ready' ? conversations.value.length : 0
      if (count !== CHATS) throw new Error(`${count} conversations are listed`)
      await started.close()
      return time
    },
    remove: () => rmSync(profile, { recursive: true }),
  }
}

export default async function groupsStart(): Promise<BenchRow[]> {
  const { info, log, warn } = console
  console.info = console.log = console.warn = () => {}
  const net = await startServiceNetwork()
  const withGroups = await prepare(net, addGroups)
  const without = await prepare(net, addChats)
  const sides = [withGroups, without].map(({ start }) => ({ start, times: [] as number[] }))
  for (let round = 0; round <= ROUNDS; round++) {
    // Whoever comes second finds what the first has left.
    for (const { start, times } of round % 2 === 0 ? sides : sides.toReversed()) {
      const time = await start()
      if (round > 0) times.push(time) // the first start of each side compiles what it needs
    }
  }
  // What else the machine does only adds to these short times.
  const [figure, floor] = sides.map(({ times }) => Math.min(...times))
  for (const { remove } of [withGroups, without]) remove()
  await net.close()
  Object.assign(console, { info, log, warn })
  return [
    {
      measured: `from the start to the list of ${CHATS} groups, beside as many people`,
      noticed: 'the start',
      figure,
      floor,
      target: 1.2,
    },
  ]
}
