// Somebody to talk to on the local network: the program's own main process, without a window.
import { EventEmitter } from 'node:events'
import { readFileSync } from 'node:fs'
import { type Conversation, isMediaPayload } from '@quorl/app-core/domains/message'
import { dataOf } from '../../src/main/account/data/index.ts'
import { openWindowless } from '../../test/headless/windowless.ts'

export type ContactEvent = 'ready' | 'greeted' | 'answered'
export type FromContact = { readonly signInCode: string } | { readonly event: ContactEvent }
export type ToContact = { readonly greet: string }

const GREETING = 'Hello, I am Ada. I live on your local network: write to me, and I will answer.'
/** Pictures and files come back as they are. */
const answerTo = (text: string): string =>
  isMediaPayload(text)
    ? text
    : `You wrote “${text.slice(0, 200).toWellFormed()}”. Nobody between us could read it.`

const tell = (message: FromContact) => process.send?.(message)

const [servicesFile, profile] = process.argv.slice(2)
const services = JSON.parse(readFileSync(servicesFile, 'utf8'))
const program = await openWindowless({ services, profile })
// Whoever started it says when it ends, not the terminal.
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
const data = dataOf(program.findData, program.core(), program.owner.session())

/** By conversation, while her newest text there has not arrived. */
const underWay = new Map<string, ContactEvent>()

function write(conversationId: string, text: string, onceArrived: ContactEvent): void {
  messages.sendMessage(conversationId, text)
  underWay.set(conversationId, onceArrived)
}

function attendTo({ id, groupId, unread, messages: rows }: Conversation): void {
  const theirs = rows.findLast(({ fromMe, system }) => !fromMe && !system)
  if (theirs && unread > 0) {
    messages.markRead(id)
    const answer = answerTo(theirs.text)
    if (!groupId) write(id, answer, 'answered')
    // Whoever is muted there stays silent.
    else if (data.groups?.facts.sendPermission(groupId).allowed) data.actions?.sendText(id, answer)
    return
  }
  const event = underWay.get(id)
  const status = rows.findLast(({ fromMe }) => fromMe)?.status
  if (event && (status === 'delivered' || status === 'read')) {
    underWay.delete(id)
    tell({ event })
  }
}

const attend = () => messages.snapshot().forEach(attendTo)
messages.subscribe(() => setImmediate(attend))
attend()

process.on('message', ({ greet }: ToContact) => {
  if (messages.conversationDids().includes(greet)) return
  write(messages.addConversation(greet), GREETING, 'greeted')
})
tell({ event: 'ready' })
