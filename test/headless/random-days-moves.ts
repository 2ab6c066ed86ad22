import { randomUUID } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import {
  type ChatMessage,
  type Conversation,
  frameReply,
  isMediaPayload,
  parseReply,
} from '@quorl/app-core/domains/message'
import { anchorFromLocalId } from '@quorl/app-core/lib'
import { temporaryDirectory } from '../../packages/persistence/src/testing/database.ts'
import { listOf } from './chats.ts'
import type { Desk } from './desk.ts'
import { given } from './forms.ts'
import { enter, type Kind, type Member, managementOf, memberOf } from './groups.ts'
import { EVERYBODY } from './random-days-membership.ts'
import { chatOf, type Model, wordsOf } from './random-days-model.ts'
import type { Chance, Installation } from './random-days-people.ts'

interface Scene {
  readonly model: Model
  readonly who: Installation
  readonly desk: Desk
  /** Somebody else. */
  readonly peer: Installation
  readonly all: readonly Installation[]
  readonly chat: Conversation
  readonly chance: Chance
}

type Move = (scene: Scene) => Promise<void>

/** Others know these too, and can be told of changes. */
const known = ({ chat }: Scene): ChatMessage[] =>
  chat.messages.filter(({ id, system }) => anchorFromLocalId(id) && !system)

/** A mark that has only just changed is not safe yet: the program may die before it is on the disk. */
async function stored({ desk }: Scene): Promise<void> {
  const { messages, database } = desk.data()
  await messages.flushWrites()
  await database.dbWrite(async () => {})
}

export const write: Move = async ({ model, who, desk, chat }) =>
  desk.data().actions?.sendText(chat.id, model.write(who, chatOf(who.did, chat)))

const reply: Move = async (scene) => {
  const { model, who, desk, chat, chance } = scene
  const row = chance.pick(known(scene))
  if (!row) return
  const words = model.write(who, chatOf(who.did, chat), row)
  const quote = { id: row.id, sender: '', digest: wordsOf(row) }
  desk.data().actions?.sendText(chat.id, frameReply(words, quote))
}

const edit: Move = async (scene) => {
  const { model, desk, chat, chance } = scene
  const row = chance.pick(
    known(scene).filter(({ fromMe, text }) => fromMe && !isMediaPayload(text)),
  )
  if (!row) return
  const { text, done } = model.edit(row)
  const { quote } = parseReply(row.text) ?? {}
  await desk.data().actions?.edit(chat.id, row.id, quote ? frameReply(text, quote) : text)
  done()
}

const react: Move = async (scene) => {
  const { model, who, desk, chat, chance } = scene
  const row = chance.pick(known(scene))
  if (!row) return
  await model.react(who, row, true, async () =>
    desk.data().actions?.react(chat.id, row.id, who.emoji, true),
  )
}

const takeBack: Move = async (scene) => {
  const { model, who, desk, chat, chance } = scene
  const row = chance.pick(known(scene).filter(({ reactions }) => reactions?.me))
  if (!row) return
  await model.react(who, row, false, async () =>
    desk.data().actions?.react(chat.id, row.id, who.emoji, false),
  )
}

/** From this device alone. With nothing but notices, the chat would leave the list. */
const discard: Move = async (scene) => {
  const { model, who, desk, chat, chance } = scene
  const row = chance.pick(known(scene))
  if (!row || chat.messages.filter(({ system }) => !system).length === 1) return
  await model.delete(who, row, async () => {
    desk.core().messages.deleteMessagesLocal(chat.id, [row.id])
    await stored(scene)
  })
}

/** Whoever looks at a group also learns who may write there. */
const read: Move = async ({ model, who, desk, chat }) => {
  const { groupId, messages, unreadAbove = [] } = chat
  model.read(who.did, [...unreadAbove, ...messages])
  desk.core().messages.markRead(chat.id)
  if (groupId) await memberOf(desk, groupId).refresh()
}

const mark: Move = async (scene) => {
  const { model, who, desk, chat, chance } = scene
  const { account, generation } = desk.session()
  const session = { account: account ?? '', generation }
  const which = chance.pick(['pinned', 'muted'] as const)
  const value = !(await listOf(desk)).find(({ id }) => id === chat.id)?.[which]
  await model.mark(who, chatOf(who.did, chat), which, value, async () => {
    const command = { action: `set-${which}`, session, conversationId: chat.id, value } as const
    given(await desk.conversations.perform(command))
    await stored(scene)
  })
}

/** A file whose content is the words that it comes with. */
const sendFile: Move = async ({ model, who, desk, chat }) => {
  const caption = model.write(who, chatOf(who.did, chat))
  const path = join(temporaryDirectory(), 'chosen')
  writeFileSync(path, caption)
  const asset = { id: randomUUID(), bytes: caption.length, sendAs: 'file' } as const
  const uri = await desk.data().attachmentMedia?.stage(asset, { path })
  const about = { kind: 'file', name: 'words', caption } as const
  const { messages } = desk.core()
  if (uri) await messages.sendMediaMessage(chat.id, uri, 'text/plain', 0, 0, about)
}

/** For those who own a group, whichever chat they are in. */
async function asOwner(
  { desk }: Scene,
  change: (owner: Member, kind: Kind) => Promise<void>,
): Promise<void> {
  for (const { kind, groupId } of desk.core().messages.snapshot()) {
    if (!groupId || !kind || kind === 'direct') continue
    const owner = memberOf(desk, groupId)
    if (owner.membership()?.role === 'owner') await change(owner, kind)
  }
}

const letIn: Move = (scene) =>
  asOwner(scene, async (owner, kind) => {
    const { model, who, peer } = scene
    const newcomer = peer.desk()
    if (!newcomer || model.isIn(owner.groupId, peer.did)) return
    console.info(`${who.name} lets ${peer.name} into the ${kind}`)
    await model.move(owner.groupId, peer.did, true, () =>
      kind === 'group' ? managementOf(owner, kind).add(peer.did) : enter(owner, newcomer, kind),
    )
  })

const remove: Move = (scene) =>
  asOwner(scene, async (owner, kind) => {
    const { model, who, peer } = scene
    const member = peer.desk()
    if (!member || !model.isIn(owner.groupId, peer.did)) return
    console.info(`${who.name} removes ${peer.name} from the ${kind}`)
    const change = () => managementOf(owner, kind).remove(memberOf(member, owner.groupId))
    await model.move(owner.groupId, peer.did, false, change, who)
  })

/** The others learn of it, as whoever has the group on the screen does. */
const mute: Move = (scene) =>
  asOwner(scene, async (owner, kind) => {
    const { model, who, peer, all, chance } = scene
    const { groupId } = owner
    if (kind === 'privacy' || !model.isIn(groupId, peer.did)) return
    const did = chance.pick([peer.did, peer.did, undefined])
    if (model.isMuted(groupId, did ?? EVERYBODY)) return hear(scene, owner, did)
    console.info(`${who.name} mutes ${did ? peer.name : EVERYBODY}`)
    const change = () => managementOf(owner, kind).mute(true, did)
    await model.mute(who, groupId, did ?? EVERYBODY, true, change)
    const desks = all.flatMap(({ desk }) => desk() ?? [])
    await Promise.all(desks.map((desk) => memberOf(desk, groupId).refresh()))
  })

/** Whoever may speak again does so at once, before the others know that they may. */
async function hear(scene: Scene, owner: Member, did?: string): Promise<void> {
  const { model, who, peer } = scene
  const { groupId } = owner
  console.info(`${who.name} hears ${did ? peer.name : EVERYBODY}`)
  const change = () => managementOf(owner, 'group').mute(false, did)
  await model.mute(who, groupId, did ?? EVERYBODY, false, change)
  const desk = peer.desk()
  if (!desk) return
  const { refresh, conversation, permission } = memberOf(desk, groupId)
  await refresh()
  const chat = conversation()
  if (chat && permission().allowed) await write({ ...scene, who: peer, desk, chat })
}

const leave: Move = async ({ model, who, desk, chat: { groupId, kind } }) => {
  if (!groupId || !kind || kind === 'direct') return
  const member = memberOf(desk, groupId)
  if (member.membership()?.role !== 'member') return
  await model.move(groupId, who.did, false, managementOf(member, kind).leave, who)
}

const dissolve: Move = (scene) =>
  asOwner(scene, async (owner, kind) => {
    const { model, who, all } = scene
    console.info(`${who.name} dissolves the ${kind}`)
    const end = managementOf(owner, kind).dissolve()
    const dids = new Set(all.map(({ did }) => did))
    await Promise.all([...dids].map((did) => model.move(owner.groupId, did, false, () => end)))
  })

/** How often each is made, beside the others. */
const OFTEN: readonly (readonly [Move, number])[] = [
  [write, 60],
  [reply, 16],
  [edit, 18],
  [react, 16],
  [takeBack, 8],
  [discard, 8],
  [read, 20],
  [sendFile, 8],
  [mark, 8],
  [letIn, 12],
  [remove, 8],
  [leave, 6],
  [mute, 20],
  [dissolve, 1],
]

export const MOVES = OFTEN.flatMap(([move, times]) => Array<Move>(times).fill(move))
