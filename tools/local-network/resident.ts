import { randomUUID } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import {
  type ChatMessage,
  type Conversation,
  countsAsUnread,
} from '@quorl/app-core/domains/message'
import { createSerialQueue } from '@quorl/app-core/lib'
import { requireData } from '../../src/main/account/data/index.ts'
import { outwardName } from '../../src/main/features/chat/index.ts'
import { openWindowless } from '../../test/headless/windowless.ts'

export type ContactEvent = 'ready' | 'greeted' | 'answered'
export type FromResident = { readonly signInCode: string } | { readonly event: ContactEvent }
export type ToResident = { readonly greet: string }

/** Looks at one message, and perhaps answers it. */
export type Answer = (conversation: Conversation, row: ChatMessage) => unknown

export type Resident = Awaited<ReturnType<typeof openResident>>

export const tell = (message: FromResident) => process.send?.(message)

/**
 * Somebody who lives on the local network: the program's own main process, without a window. Whoever
 * started this process lets them in, and says when it ends.
 */
export async function openResident() {
  const [servicesFile, profile, friendDid] = process.argv.slice(2)
  const services = JSON.parse(readFileSync(servicesFile, 'utf8'))
  const program = await openWindowless({ services, profile })
  for (const signal of ['SIGINT', 'SIGHUP']) process.on(signal, () => {})
  process.on('disconnect', () => void program.close().finally(() => process.exit()))

  // The program keeps its connection alive only for somebody who is looking.
  const lookedAt = { destroyed: false, visible: true, minimized: false, focused: true }
  program.system.attachWindow(Object.assign(new EventEmitter(), lookedAt))
  if (program.owner.session().account === null) {
    await program.signIn((signInCode) => tell({ signInCode }))
  }
  await program.until((messages) => messages.hasSynced())
  const { messages } = program.core()
  const data = requireData(program.findData, program.core(), program.owner.session())
  const { actions, attachmentMedia, groups } = data
  if (!actions || !attachmentMedia || !groups) throw new Error('the account has no engine')
  const media = attachmentMedia

  /** Whoever is muted stays silent. */
  const maySpeak = ({ groupId }: Conversation): boolean =>
    !groupId || groups.facts.sendPermission(groupId).allowed

  async function stage(bytes: Uint8Array, sendAs: 'file' | 'image'): Promise<string> {
    const path = join(profile, randomUUID())
    writeFileSync(path, bytes)
    try {
      return await media.stage({ id: randomUUID(), bytes: bytes.length, sendAs }, { path })
    } finally {
      rmSync(path, { force: true })
    }
  }

  const inTurn = createSerialQueue()

  /** By conversation. How many are unread does not say which: one may come in above the newest. */
  const seen = new Map<string, Set<string>>()

  function attend(conversation: Conversation, answer: Answer): void {
    const { id, unread, messages: rows } = conversation
    const theirs = rows.filter(countsAsUnread)
    const read = theirs.slice(0, Math.max(0, theirs.length - unread))
    const known = seen.get(id) ?? new Set(read.map((row) => row.id))
    seen.set(id, known)
    if (unread > 0) messages.markRead(id)
    for (const row of theirs) {
      if (known.has(row.id)) continue
      known.add(row.id)
      // Where two answer each other, it never ends.
      if (row.senderDid === friendDid || !maySpeak(conversation)) continue
      inTurn(() => answer(conversation, row)).catch(console.error)
    }
  }

  return {
    did: data.accountDid,
    friendDid,
    messages,
    groups,
    media,
    nameOf: (did: string): string => outwardName(data, did),
    say: actions.sendText,
    react: actions.react,

    async sendPictures(conversationId: string, pictures: readonly Uint8Array[], caption: string) {
      const uris = await Promise.all(pictures.map((bytes) => stage(bytes, 'image')))
      const picks = uris.map((uri) => ({ uri, mime: 'image/jpeg' }))
      await messages.sendAlbumMessage(conversationId, picks, caption)
    },

    async sendFile(conversationId: string, name: string, text: string): Promise<void> {
      const uri = await stage(Buffer.from(text), 'file')
      const file = { kind: 'file', name } as const
      await messages.sendMediaMessage(conversationId, uri, 'text/plain', 0, 0, file)
    },

    /** Reads whatever comes, and lets each message be answered in its turn. */
    answerWith(answer: Answer): void {
      const look = () => {
        for (const conversation of messages.snapshot()) attend(conversation, answer)
      }
      messages.subscribe(() => setImmediate(look))
      look()
    },
  }
}
