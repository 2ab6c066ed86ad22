import { randomUUID } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import {
  type ChatMessage,
  frameReply,
  isMediaPayload,
  parseReply,
} from '@quorl/app-core/domains/message'
import { anchorFromLocalId } from '@quorl/app-core/lib'
import { expect } from 'vitest'
import { temporaryDirectory } from '../../packages/persistence/src/testing/database.ts'
import { eventually, listOf } from './chats.ts'
import { given } from './forms.ts'
import { memberOf } from './groups.ts'
import { chatOf, wordsOf } from './random-days-model.ts'
import { chatWith, type Move, type Scene, write } from './random-days-scene.ts'

/** Others know these too, and can be told of changes. */
export const known = ({ chat }: Scene): ChatMessage[] =>
  chat.messages.filter(({ id, system }) => anchorFromLocalId(id) && !system)

/** A mark that has only just changed is not safe yet: the program may die before it is on the disk. */
async function stored({ desk }: Scene): Promise<void> {
  const { messages, database } = desk.data()
  await messages.flushWrites()
  await database.dbWrite(async () => {})
}

export const reply: Move = async (scene) => {
  const { model, who, desk, chat, chance } = scene
  const row = chance.pick(known(scene))
  if (!row) return
  const words = model.write(who, chatOf(who.did, chat), row)
  const quote = { id: row.id, sender: '', digest: wordsOf(row) }
  desk.data().actions.sendText(chat.id, frameReply(words, quote))
}

export const edit: Move = async (scene) => {
  const { model, desk, chat, chance } = scene
  const row = chance.pick(
    known(scene).filter(({ fromMe, text }) => fromMe && !isMediaPayload(text)),
  )
  if (!row) return
  const { text, done } = model.edit(row)
  const { quote } = parseReply(row.text) ?? {}
  await desk.data().actions.edit(chat.id, row.id, quote ? frameReply(text, quote) : text)
  done()
}

export const react: Move = async (scene) => {
  const { model, who, desk, chat, chance } = scene
  const row = chance.pick(known(scene))
  if (!row) return
  await model.react(who, row, true, async () =>
    desk.data().actions.react(chat.id, row.id, who.emoji, true),
  )
}

export const takeBack: Move = async (scene) => {
  const { model, who, desk, chat, chance } = scene
  const row = chance.pick(known(scene).filter(({ reactions }) => reactions?.me))
  if (!row) return
  await model.react(who, row, false, async () =>
    desk.data().actions.react(chat.id, row.id, who.emoji, false),
  )
}

/** From this device alone. With nothing but notices, the chat would leave the list. */
export const discard: Move = async (scene) => {
  const { model, who, desk, chat, chance } = scene
  const row = chance.pick(known(scene))
  if (!row || chat.messages.filter(({ system }) => !system).length === 1) return
  await model.delete(who, row, async () => {
    desk.core().messages.deleteMessagesLocal(chat.id, [row.id])
    await stored(scene)
  })
}

/** Whoever looks at a group also learns who may write there. */
export const read: Move = async ({ model, who, desk, chat }) => {
  const { groupId, messages, unreadAbove = [] } = chat
  model.read(who.did, [...unreadAbove, ...messages])
  desk.core().messages.markRead(chat.id)
  if (groupId) await memberOf(desk, groupId).refresh()
}

export const mark: Move = async (scene) => {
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
export const sendFile: Move = async ({ model, who, desk, chat }) => {
  const caption = model.write(who, chatOf(who.did, chat))
  const path = join(temporaryDirectory(), 'chosen')
  writeFileSync(path, caption)
  const asset = { id: randomUUID(), bytes: caption.length, sendAs: 'file' } as const
  const uri = await desk.data().attachmentMedia.stage(asset, { path })
  const about = { kind: 'file', name: 'words', caption } as const
  const { messages } = desk.core()
  await messages.sendMediaMessage(chat.id, uri, 'text/plain', 0, 0, about)
}

/** Whatever did not leave, in any chat. */
export const sendAgain: Move = async ({ model, who, desk, chance }) => {
  const { messages } = desk.core()
  const listed = (await listOf(desk)).map(({ id }) => id) // the others are being deleted
  const failed = messages
    .snapshot()
    .filter(({ id }) => listed.includes(id))
    .flatMap(({ id, messages: rows }) => rows.map((row) => ({ convId: id, row })))
    .filter(({ row }) => row.status === 'failed')
  if (failed.length === 0) return
  const { convId, row } = chance.pick(failed)
  model.sendAgain(row)
  console.info(`${who.name} sends again ${wordsOf(row)}`)
  await messages.resend(convId, row.id)
}

/** From this device alone, as the list's menu does. */
export const deleteChat: Move = async (scene) => {
  const { model, who, desk, chat } = scene
  const { account, generation } = desk.session()
  const session = { account: account ?? '', generation }
  await model.deleteChat(who, chatOf(who.did, chat), async () => {
    given(await desk.conversations.perform({ action: 'delete', session, conversationId: chat.id }))
    await stored(scene)
  })
}

/** Somebody whom this person then knows to be blocked, or not to be any more, writes at once. */
export const block: Move = async (scene) => {
  const { model, who, peer, all } = scene
  const chat = chatOf(who.did, { did: peer.did })
  const isBlocked = !model.isMuted(chat, peer.did)
  console.info(`${who.name} ${isBlocked ? 'blocks' : 'unblocks'} ${peer.name}`)
  await model.block(who, chat, peer.did, isBlocked, async () => {
    await (isBlocked ? who.block : who.unblock)(peer.did)
    await eventually(() => {
      const desks = all.flatMap(({ did, desk }) => (did === who.did && desk()) || [])
      const contacts = desks.map((desk) => desk.data().contacts.contacts.getContacts())
      const states = contacts.map((each) => each.find(({ did }) => did === peer.did)?.state)
      expect(states.map((state) => state === 'blocked')).toEqual(states.map(() => isBlocked))
    })
  })
  const desk = peer.desk()
  const theirs = desk && chatWith(desk, who.did)
  if (theirs) await write({ ...scene, who: peer, desk, chat: theirs })
}
