import { setTimeout as wait } from 'node:timers/promises'
import { type ChatMessage, isMediaPayload } from '@quorl/app-core/domains/message'
import { messageOf } from '@quorl/app-core/lib'
import { expect, it, vi } from 'vitest'
import { connected, eventually, openNetwork, skipTime } from './chats.ts'
import { DEADLINE, type Desk } from './desk.ts'
import { found, groupsOf, join, memberOf } from './groups.ts'
import { createModel } from './random-days-model.ts'
import { MOVES, write } from './random-days-moves.ts'
import { createChance, type Installation, install } from './random-days-people.ts'
import { createWeather } from './random-days-weather.ts'

/** One day again: `QUORL_SEED=7 npm test -- random-days`. More from there on: with `QUORL_DAYS=200`. */
const { QUORL_SEED, QUORL_DAYS = QUORL_SEED ? 1 : 3 } = process.env
const SEEDS = Array.from({ length: Number(QUORL_DAYS) }, (_, day) => Number(QUORL_SEED ?? 1) + day)

const STEPS = 100
/** No text that failed waits longer before its next attempt. */
const OUTBOX_PAUSE_MS = 300_000

const running = ({ name, desk }: Installation): Desk => {
  const found = desk()
  if (found) return found
  throw new Error(`${name} does not run`)
}

/** As after a power cut everywhere. */
async function comeBack(all: readonly Installation[]): Promise<void> {
  await Promise.all(all.map((each) => each.comeBack()))
  await Promise.all(
    all.map(async (each) => {
      await connected(running(each))
      const { messages } = running(each).core()
      await messages.syncOffline({ afterCurrent: true })
      await messages.resumeOutbox()
    }),
  )
}

const chatsOf = (who: Installation) => running(who).core().messages.snapshot()

const messagesOf = (who: Installation, status: ChatMessage['status']) =>
  chatsOf(who).flatMap(({ id, messages }) =>
    messages.filter((row) => row.status === status).map((row) => ({ ...row, convId: id })),
  )

/** Until nothing is on its way. The pauses before further attempts pass at once. */
const settleDown = (all: readonly Installation[]) =>
  vi.waitFor(
    async () => {
      skipTime(OUTBOX_PAUSE_MS)
      await Promise.all(all.map((who) => running(who).core().messages.resumeOutbox()))
      expect(all.flatMap((who) => messagesOf(who, 'sending'))).toEqual([])
    },
    { ...DEADLINE, interval: 500 },
  )

it.each(SEEDS)(
  'loses nothing on the random day %i',
  async (seed) => {
    const net = await openNetwork()
    const model = createModel()
    const weather = createWeather(net)
    const all: Installation[] = []
    for (const [emoji, ...devices] of [
      ['👍', 'alice', 'laptop'],
      ['🎉', 'bob'],
      ['😮', 'carol'],
      ['🙏', 'dave'],
    ]) {
      const account = net.phone.createAccount()
      // Their phones would never answer, and be greeted with every text.
      net.state.accounts.get(account.did)?.devices.delete(account.device.deviceId)
      for (const name of devices) all.push(await install(net, name, emoji, account, model.watch))
    }
    const [alice, laptop, bob, carol] = all.map(running)
    const dave = all[4]
    const [normal, secret] = [
      await found(alice, 'group', [bob, carol]),
      await found(bob, 'privacy'),
    ]
    for (const desk of [alice, carol]) await join(secret, desk, 'privacy')
    const groups = [normal, secret].map(({ groupId }) => groupId)
    for (const { desk, groupId } of [normal, secret]) {
      model.move(groupId, dave.did, false)()
      // Whoever was there learns the newcomers' key from the next text.
      const welcome = model.write(desk === alice ? all[0] : all[2], groupId)
      memberOf(desk, groupId).write(welcome)
      for (const member of [alice, laptop, bob, carol]) {
        await eventually(() => expect(memberOf(member, groupId).texts()).toEqual([welcome]))
      }
    }

    /** As the store knows it, where members of a privacy group are known by their keys. */
    function isMember(groupId: string, did: string): boolean {
      const { groups, privacyGroups } = net.state
      const keys = all
        .filter((each) => each.did === did)
        .map((each) => groupsOf(running(each)).facts.mySignPub(groupId) ?? did)
      const { members } = groups.get(groupId) ?? privacyGroups.get(groupId) ?? {}
      return keys.some((key) => members?.get(key)?.status === 'MEMBER_STATUS_ACTIVE')
    }

    for (let step = 0; step < STEPS; step++) {
      // Whatever has come of the earlier ones, the same step decides alike.
      const chance = createChance(seed * STEPS + step)
      const who = chance.pick(all)
      const peer = chance.pick(all.filter(({ did }) => did !== who.did))
      const place = chance.pick([...groups, undefined, undefined])
      const [move, dice] = [chance.pick(MOVES), chance.upTo(100)]
      const desk = who.desk()
      if (dice < 8) await weather.change(chance)
      else if (!desk) void who.comeBack()
      else if (dice < 14) who.doom(chance.upTo(40), chance.pick(['before', 'after']))
      else {
        const { messages } = desk.core()
        const chat = place
          ? messages.snapshot().find(({ groupId }) => groupId === place)
          : messages.getConversation(messages.addConversation(peer.did))
        if (chat) {
          console.info(`${step}: ${who.name} ${move.name} ${chat.groupId ? chat.kind : peer.name}`)
          move({ model, who, desk, peer, chat, chance }).catch((error) =>
            console.info(`${step}: ${who.name} could not ${move.name}:`, messageOf(error)),
          )
        }
      }
      await wait(chance.upTo(80))
    }

    await weather.clear()
    await comeBack(all)
    await settleDown(all)
    // What a file needs that was cut off is on the disk, but only its writer sends it again.
    for (const who of all) {
      for (const { id, convId, text } of messagesOf(who, 'failed')) {
        if (isMediaPayload(text)) await running(who).core().messages.resend(convId, id)
      }
    }
    // The first text of each one tells the others of what they may have missed.
    for (const round of ['first', 'last']) {
      if (round === 'last') model.settle(isMember)
      for (const who of all) {
        for (const chat of chatsOf(who)) {
          if (chat.groupId && !model.isIn(chat.groupId, who.did)) continue
          const scene = { model, who, desk: running(who), peer: who, chat, chance: createChance(0) }
          await eventually(() => write(scene))
        }
      }
      await settleDown(all)
    }
    await comeBack(all)
    const faults = async () => (await Promise.all(all.map(model.faultsOf))).flat()
    await eventually(async () => expect(await faults()).toEqual([]))
  },
  120_000,
)
