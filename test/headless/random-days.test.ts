import { setTimeout as wait } from 'node:timers/promises'
import type { ChatMessage } from '@quorl/app-core/domains/message'
import { messageOf } from '@quorl/app-core/lib'
import type { ServiceNetwork } from '@quorl/dev-network'
import { expect, it, vi } from 'vitest'
import { connected, eventually, listOf, openNetwork, skipTime } from './chats.ts'
import { DEADLINE, type Desk } from './desk.ts'
import { cardOf, enterBy, found, groupsOf, join, managementOf, memberOf } from './groups.ts'
import { areAwayForWeeks, comesBackOnSlowLine } from './random-days-absence.ts'
import { chatOf, createModel, type Model } from './random-days-model.ts'
import { MOVES } from './random-days-moves.ts'
import { createChance, type Home, type Installation, install } from './random-days-people.ts'
import { chatWith, write } from './random-days-scene.ts'
import { createLine, createWeather } from './random-days-weather.ts'

/** Between them, everything happens that can. */
const CHOSEN = [2, 4, 9]
/** One day again: `QUORL_SEED=7 npm test -- random-days`; with `QUORL_DAYS=50`, those after it too. */
const { QUORL_SEED, QUORL_DAYS = 1 } = process.env
const SEEDS = QUORL_SEED
  ? Array.from({ length: Number(QUORL_DAYS) }, (_, day) => Number(QUORL_SEED) + day)
  : CHOSEN

const STEPS = 100
/** No text that failed, and no first question for a key, waits longer before it is repeated. */
const PAUSE_MS = 300_000

const PEOPLE = [
  ['👍', 'alice', 'laptop'],
  ['🎉', 'bob'],
  ['😮', 'carol'],
  ['🙏', 'dave'],
] as const

function running({ name, desk }: Installation): Desk {
  const program = desk()
  if (program) return program
  throw new Error(`${name} does not run`)
}

const chatsOf = (who: Installation) => running(who).core().messages.snapshot()

const messagesOf = (who: Installation, status: ChatMessage['status']) =>
  chatsOf(who).flatMap(({ id: convId, messages }) =>
    messages.filter((row) => row.status === status).map((row) => ({ ...row, convId })),
  )

/** Alice has two devices. All but Dave are in a group of each kind. */
async function gather(home: Home, model: Model) {
  const { net } = home
  const all: Installation[] = []
  for (const [emoji, ...devices] of PEOPLE) {
    const account = net.phone.createAccount()
    // Their phones would never answer, and be greeted with every text.
    net.state.accounts.get(account.did)?.devices.delete(account.device.deviceId)
    for (const name of devices) all.push(await install(home, name, emoji, account))
  }
  const [alice, , bob, carol, dave] = all
  const normal = await found(running(alice), 'group', [running(bob), running(carol)])
  const secret = await found(running(bob), 'privacy')
  for (const who of [alice, carol]) await join(secret, running(who), 'privacy')

  const owners = [alice, bob]
  for (const [index, { groupId, write }] of [normal, secret].entries()) {
    await model.move(groupId, dave.did, false, async () => {})
    // Whoever was there learns the newcomers' key from the next text.
    const welcome = model.write(owners[index], groupId)
    write(welcome)
    for (const who of all.filter((each) => each !== dave)) {
      await eventually(() => expect(memberOf(running(who), groupId).texts()).toEqual([welcome]))
    }
  }
  return { all, cards: [await cardOf(normal, 'group'), await cardOf(secret, 'privacy')] }
}

async function catchUp(all: readonly Installation[]): Promise<void> {
  await Promise.all(
    all.map(async (each) => {
      await connected(running(each))
      await running(each).core().messages.syncOffline({ afterCurrent: true })
    }),
  )
}

/**
 * Until it holds. Whoever has asked for a key that died with the program of somebody else asks again
 * only after a pause, which passes at once.
 */
const inTheEnd = (all: readonly Installation[], check: () => Promise<void>) =>
  vi.waitFor(
    async () => {
      try {
        await check()
      } catch (error) {
        skipTime(PAUSE_MS)
        await catchUp(all)
        throw error
      }
    },
    { ...DEADLINE, interval: 500 },
  )

/** As after a power cut everywhere. */
async function comeBack(all: readonly Installation[]): Promise<void> {
  await Promise.all(all.map((each) => each.comeBack()))
  await catchUp(all)
}

/** What this person sees there. In a group whose chat they have deleted, that is nothing. */
async function open(desk: Desk, peer: Installation, group?: string) {
  if (!group) return chatWith(desk, peer.did)
  const chat = desk
    .core()
    .messages.snapshot()
    .find(({ groupId }) => groupId === group)
  return (await listOf(desk)).some(({ id }) => id === chat?.id) ? chat : undefined
}

/** Until nothing is on its way. The pauses before further attempts pass at once. */
const settleDown = (all: readonly Installation[]) =>
  vi.waitFor(
    async () => {
      skipTime(PAUSE_MS)
      await Promise.all(all.map((who) => running(who).core().messages.resumeOutbox()))
      expect(all.flatMap((who) => messagesOf(who, 'sending'))).toEqual([])
    },
    { ...DEADLINE, interval: 500 },
  )

/** Whoever is muted cannot write. Then the owner lets everybody speak again. */
async function liftMutes({ state }: ServiceNetwork, all: readonly Installation[], groupId: string) {
  const { owner, members, muteAllUntil, dissolved } = state.groups.get(groupId) ?? {}
  if (!members || dissolved) return
  const present = all.filter(({ did }) => members.get(did)?.status === 'MEMBER_STATUS_ACTIVE')

  const maySpeak = (isAllowed: (did: string) => boolean) =>
    inTheEnd(present, async () => {
      const views = present.map((who) => memberOf(running(who), groupId))
      await Promise.all(views.map(({ refresh }) => refresh()))
      expect(views.map(({ permission }) => permission().allowed)).toEqual(
        present.map(({ did }) => isAllowed(did)),
      )
    })

  const isMuted = (did: string) => Number(members.get(did)?.more.muteUntil ?? 0) > 0
  await maySpeak((did) => !isMuted(did) && (did === owner || muteAllUntil === 0))
  const [first] = present.filter(({ did }) => did === owner)
  const { mute } = managementOf(memberOf(running(first), groupId), 'group')
  await mute(false)
  for (const { did } of present) if (isMuted(did)) await mute(false, did)
  await maySpeak(() => true)
}

it.each(SEEDS)('loses nothing on the random day %i', { timeout: 400_000 }, async (seed) => {
  const line = createLine()
  const net = await openNetwork(line)
  const model = createModel()
  const weather = createWeather(net)
  const rows = seed % 2 === 0 ? 30 : 3
  const { all, cards } = await gather({ net, rows, onStart: model.watch }, model)
  const groups = cards.map(({ groupId }) => groupId)
  const moves = new Set<Promise<unknown>>()
  const [alice, laptop, bob, carol, dave] = all
  if (seed % 9 === 4) await areAwayForWeeks([laptop, bob, carol, dave], alice, model)
  if (seed % 9 === 0) await comesBackOnSlowLine(dave, alice, model, net)
  line.worsen(net)

  for (let step = 0; step < STEPS; step++) {
    // Whatever has come of the earlier ones, the same step decides alike.
    const chance = createChance(seed * STEPS + step)
    const who = chance.pick(all)
    const peer = chance.pick(all.filter(({ did }) => did !== who.did))
    const group = chance.pick([...groups, undefined, undefined])
    const [move, dice] = [chance.pick(MOVES), chance.upTo(100)]
    const desk = who.desk()
    async function make(desk: Desk): Promise<void> {
      const what = `${step}: ${who.name} ${move.name} ${group ? `in ${groups.indexOf(group)}` : peer.name}`
      console.info(what)
      try {
        const chat = await open(desk, peer, group)
        if (chat) await move({ model, who, desk, peer, all, chat, cards, chance })
      } catch (error) {
        console.info(`${what} failed:`, messageOf(error))
      }
    }
    if (dice < 8) await weather.change(chance)
    else if (!desk)
      who.comeBack().catch(() => {}) // at the latest when it has cleared up
    else if (dice < 14) who.doom(chance.upTo(40), chance.pick(['before', 'after']))
    // Nobody waits for it: much fails, or ends with its program.
    else moves.add(Promise.race([make(desk), ...all.flatMap(({ died }) => died() ?? [])]))
    await wait(chance.upTo(80))
  }

  line.mend()
  await weather.clear()
  // Whoever is signing out just now is not started again, and would die while all wait for them.
  await Promise.all(all.map(({ spare }) => spare()))
  /** As the store knows it. Members of a privacy group are known by their keys, its owner has no row. */
  function isMember(groupId: string, did: string): boolean {
    const group = net.state.groups.get(groupId) ?? net.state.privacyGroups.get(groupId)
    if (!group || group.dissolved) return false
    const devices = all.filter((each) => each.did === did)
    const keys = devices.map((each) => groupsOf(running(each)).facts.mySignPub(groupId) ?? did)
    const isActive = (key: string) => group.members.get(key)?.status === 'MEMBER_STATUS_ACTIVE'
    return keys.some((key) => key === group.owner || isActive(key))
  }

  async function endQuietly(): Promise<void> {
    await Promise.all(moves)
    await Promise.all(all.map((who) => who.desk() ?? who.comeBack()))
    await catchUp(all)
    await settleDown(all)
  }

  async function endWithNews(): Promise<void> {
    for (const who of all) {
      for (const { did } of all) {
        const chat = chatOf(who.did, { did })
        if (model.isMuted(chat, did))
          await model.block(who, chat, did, false, () => who.unblock(did))
      }
    }
    await comeBack(all)
    await settleDown(all)
    // Whoever was cut off as they joined tries again.
    for (const card of cards) {
      for (const who of all) {
        const isCutOff = model.isUnsure(card.groupId, who.did) && isMember(card.groupId, who.did)
        if (isCutOff) await enterBy(card, running(who))
      }
    }
    await liftMutes(net, all, groups[0])
    // Nothing else sends what has failed: a file that was cut off, or a text from before a mute.
    for (const who of all) {
      for (const row of messagesOf(who, 'failed')) {
        model.sendAgain(row)
        await running(who)
          .core()
          .messages.resend(row.convId, row.id)
          .catch(() => {})
      }
    }
    // The first text of each one tells the others of what they may have missed.
    for (let round = 0; round < 2; round++) {
      model.settle(isMember)
      for (const who of all) {
        for (const chat of chatsOf(who)) {
          if (chat.groupId && !model.isIn(chat.groupId, who.did)) continue
          const desk = running(who)
          const scene = { model, who, desk, peer: who, all, chat, cards, chance: createChance(0) }
          await eventually(() => write(scene))
        }
      }
      await settleDown(all)
    }
    await comeBack(all)
  }

  await (seed % 3 === 0 ? endQuietly() : endWithNews())
  await inTheEnd(all, async () =>
    expect((await Promise.all(all.map(model.faultsOf))).flat()).toEqual([]),
  )
})
