/*
 * Measures what people wait for when the services are far away: texts and a picture, a start with
 * many groups, signing in, and joining, making and shrinking groups. Each row has a `prepare`
 * step, which brings the programs to a quiet state outside the measurement and returns the action
 * to be measured. The rows run strictly one after another on one shared network, and each function
 * closes the programs it has opened before the next begins.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { groupAddr, groupTopic, hexToBytes } from '@quorl/app-core/lib'
import sharp from 'sharp'
import type { BenchRow } from '../../tools/bench/compare.ts'
import {
  dataIn,
  type FarNetwork,
  found,
  groupRows,
  openFarNetwork,
  type Seat,
  sitDown,
  until,
} from './far-away.ts'
import { openWindowless } from './windowless.ts'

const GROUPS = 40

/** As grainy as from a camera: 3 MB. */
const photo = (): Promise<Buffer> => {
  const grain = { width: 1800, height: 1450, channels: 3 } as const
  // Random pixels hardly compress, which keeps the JPEG large. The raw buffer has to match the
  // stated size exactly: 1800 × 1450 × 3 is 7,830,000 bytes.
  return sharp(randomBytes(grain.width * grain.height * 3), { raw: grain })
    .jpeg({ quality: 97 })
    .toBuffer()
}

/** What Alice sends to Bob, who looks at their chat. */
async function chatRows({ net, countTrips }: FarNetwork): Promise<BenchRow[]> {
  const [alice, bob] = [await sitDown(net), await sitDown(net)]
  const chat = alice.messages.addConversation(bob.did)
  // Bob has the chat open, since the rounds below wait for his reading: without it `isRead` would
  // have nothing to turn it true.
  bob.messages.setActiveConversation(bob.messages.addConversation(alice.did))
  const write = (text: string) => alice.messages.sendMessage(chat, text)
  // Looks at all messages of the chat, not just the newest. A message without a status counts as
  // unfinished, while an empty chat counts as done.
  const isAll = (...statuses: string[]): boolean =>
    (alice.messages.getConversation(chat)?.messages ?? []).every(({ status = '' }) =>
      statuses.includes(status),
    )
  // The later statuses count too, because a message may already be past 'sent' when `until` next
  // looks.
  const isSent = () => isAll('sent', 'delivered', 'read')
  const isRead = () => isAll('read')
  write('hello')

  const count = (measured: string, target: number, send: () => unknown, isDone = isSent) =>
    countTrips({
      measured,
      target,
      async prepare() {
        // Everything from the round before has to be read first, or its late receipts would fall
        // into this measurement.
        await until(isRead)
        return async () => {
          await send()
          await until(isDone)
        }
      },
    })

  const bytes = await photo()
  const path = join(alice.profile, 'photo')
  writeFileSync(path, bytes)
  async function sendPhoto(): Promise<void> {
    // A new id for each round makes it an asset of its own, though the file behind it stays the
    // same.
    const asset = { id: randomUUID(), bytes: bytes.length, sendAs: 'image' } as const
    const uri = await alice.data.attachmentMedia.stage(asset, { path })
    await alice.messages.sendMediaMessage(chat, uri, 'image/jpeg', 0, 0)
  }

  const rows = [
    await count('a text, until it is sent', 3, () => write('hi')),
    await count('a text, until it is read', 7.5, () => write('hi'), isRead),
    await count('five texts in a row, until they are sent', 11.5, () =>
      [...'12345'].forEach(write),
    ),
    await count('a picture of 3 MB, until it is sent', 8.5, sendPhoto),
  ]
  for (const { close } of [alice, bob]) await close()
  return rows
}

/** What somebody in many groups waits for after a start. */
async function startRows({ net, countTrips, limitTrips }: FarNetwork): Promise<BenchRow[]> {
  const profile = mkdtempSync(join(tmpdir(), 'quorl-far-away-'))
  // Each start uses the same profile folder, so it finds the account and the groups that the run
  // before has left there.
  const open = () => openWindowless({ services: net.services, profile })
  let program = await open()
  const phone = net.phone.createAccount()
  await program.signIn((code) => net.phone.endorse(phone, code))
  const topics: string[] = []
  for (let count = 0; count < GROUPS; count++) {
    // Even counts make private groups, so 40 groups are 20 of each kind.
    const groupId = await found(program, [], count % 2 === 0)
    topics.push(groupTopic(groupAddr(hexToBytes(groupId))))
  }
  const { did } = net.phone.createAccount()
  const isSent = (): boolean => {
    // The core is fetched at each call because `program` is replaced at every start; one kept from
    // before would belong to a closed program. Asking for the conversation again relies on getting
    // the same chat for the same did.
    const { messages } = program.core()
    const chat = messages.getConversation(messages.addConversation(did))
    return chat?.messages.at(-1)?.status === 'sent'
  }
  function write(): void {
    const { messages } = program.core()
    messages.sendMessage(messages.addConversation(did), 'good morning')
  }
  write()
  await until(isSent)

  const hears = (topic: string): boolean => net.relays.some((relay) => relay.hears(topic))
  async function leave(): Promise<void> {
    // Writes are flushed before closing, so that the next start can read them. Waiting until no
    // relay hears the topics matters just as much: a subscription left over from the old run would
    // make the next check true at once.
    await dataIn(program).messages.flushWrites()
    await program.close()
    await until(() => !topics.some(hears))
  }
  const heard = await countTrips({
    measured: `a start, until the last of ${GROUPS} groups is heard live`,
    target: 42,
    async prepare() {
      await leave()
      return async () => {
        program = await open()
        await until(() => topics.every(hears))
      }
    },
  })
  const sent = await limitTrips({
    measured: 'a text from before the first connection, once that stands',
    target: 3,
    async prepare() {
      await leave()
      return async () => {
        program = await open()
        const data = dataIn(program)
        await data.ready
        // The text is written when the data is ready but before the connection is awaited. The
        // clock starts only once the connection stands, so the returned milliseconds leave out the
        // start itself.
        write()
        await until(() => data.connection() === 'connected')
        const start = performance.now()
        await until(isSent)
        return performance.now() - start
      }
    },
  })
  await program.close()
  rmSync(profile, { recursive: true })
  return [heard, sent]
}

async function signInRow({ net, countTrips }: FarNetwork): Promise<BenchRow> {
  const profiles: string[] = []
  // Does nothing at first, as the first round has no earlier program to close. Later rounds close
  // the one before them in `prepare`, where it is not measured, and the last is closed after the
  // rows are done.
  let close = async () => {}
  const row = await countTrips({
    measured: 'signing in by the code that a phone reads',
    target: 6.5,
    async prepare() {
      await close()
      // A new folder and a new account for each round, so that every sign-in is a first one.
      const profile = mkdtempSync(join(tmpdir(), 'quorl-far-away-'))
      profiles.push(profile)
      const program = await openWindowless({ services: net.services, profile })
      close = program.close
      const phone = net.phone.createAccount()
      return () => program.signIn((code) => net.phone.endorse(phone, code))
    },
  })
  await close()
  for (const profile of profiles) rmSync(profile, { recursive: true })
  return row
}

/** Alice writes as soon as her group has let Bob in. */
async function joinRow({ net, countTrips }: FarNetwork): Promise<BenchRow> {
  const [alice, bob] = [await sitDown(net), await sitDown(net)]
  const row = await countTrips({
    measured: 'joining a group by its card, until the first text can be read',
    target: 16,
    async prepare() {
      const groupId = await found(alice)
      // The collection is fetched once and watched later, so the wait for two members relies on
      // the network changing it in place.
      const members = net.state.groups.get(groupId)?.members
      const chatOf = ({ messages }: Seat) =>
        messages.snapshot().find((chat) => chat.groupId === groupId)
      const request = { groupId, selfDid: alice.did, privacy: false, name: 'Friends' }
      // The invite is loaded here, so the measured part begins with its `ver` already at hand.
      const { ver } = await alice.data.groups.services.invites.loadGroupInvite(request)
      return async () => {
        const { completeGroupInviteJoin } = bob.data.groups.joinWith(() => {})
        const joined = completeGroupInviteJoin({ groupId, ver, selfDid: bob.did })
        // Alice founded the group alone, so a size of 2 means that Bob is in. She writes at that
        // moment, while his side of the joining may still be running; that is why `joined` is
        // awaited only afterwards.
        await until(() => members?.size === 2)
        alice.data.actions.sendText(chatOf(alice)?.id ?? '', 'welcome')
        await joined
        await until(() => chatOf(bob)?.messages.some(({ text }) => text === 'welcome'))
      }
    },
  })
  for (const { close } of [alice, bob]) await close()
  return row
}

/** A process has one core environment: nobody may sign in while others go on. */
export default async function farAway(): Promise<BenchRow[]> {
  const far = await openFarNetwork()
  const rows = [
    ...(await chatRows(far)),
    ...(await startRows(far)),
    await signInRow(far),
    await joinRow(far),
    ...(await groupRows(far, 60, { making: 23, removing: 14 })),
  ]
  await far.net.close()
  return rows
}
