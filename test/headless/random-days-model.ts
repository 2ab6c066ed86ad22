import { readFileSync } from 'node:fs'
import {
  type ChatMessage,
  type Conversation,
  isMediaPayload,
  mediaFrameItems,
  parseMedia,
} from '@quorl/app-core/domains/message'
import { listOf } from './chats.ts'
import type { Desk } from './desk.ts'
import type { Installation } from './random-days-people.ts'

/** What somebody has written. Its text is its number, and that of its version. */
interface Written {
  readonly by: Installation
  readonly chat: string
  /** Whether a program has ever shown that it was sent. */
  isSent: boolean
  /** Whether its writer was not in the group, or has left since: nobody need show it. */
  isLate: boolean
  /** How often it was edited, and the last edit that its writer has seen succeed. */
  versions: number
  edited: number
  /** Who had it when they marked its chat as read. */
  readonly seenBy: Set<string>
  /** Whose reactions have succeeded. */
  readonly reactions: Set<Installation>
}

/** Of somebody who came to a group later than the others, or has left it. */
interface Place {
  /** Unknown after an attempt that failed, or was cut off. */
  readonly isIn?: boolean
  isOpen?: boolean
  /** The number of the next text. */
  readonly since: number
  /** The only one who is sure to know that they have gone. */
  readonly removedBy?: Installation
}

const numberOf = ({ text }: ChatMessage): number => Number(/#(\d+)/.exec(text)?.[1])
const versionOf = ({ text }: ChatMessage): number => Number(/#\d+\.(\d+)/.exec(text)?.[1])

const anchorOfRowId = (id: string): string => id.split('~', 1)[0]

/** The same for everybody who is in the chat. */
export const chatOf = (
  did: string,
  { groupId, did: peer }: Pick<Conversation, 'groupId' | 'did'>,
) => groupId ?? [did, peer].sort().join(' ')

const MARKS = ['pinned', 'muted'] as const
export type Mark = (typeof MARKS)[number]

/** Everything that is stored of the conversations, as it comes when somebody scrolls up. */
async function historiesOf(desk: Desk): Promise<readonly Conversation[]> {
  const { messages } = desk.core()
  for (const { id } of messages.snapshot()) {
    while (messages.getConversation(id)?.hasMore) await messages.loadOlderMessages(id)
    const ids = messages.getConversation(id)?.messages.map((row) => row.id) ?? []
    await desk.data().actions?.reconcile(id, ids, { cancelled: false })
  }
  return messages.snapshot()
}

/** Those whose file does not hold the words that it came with. */
async function withoutFile(desk: Desk, rows: readonly ChatMessage[]): Promise<ChatMessage[]> {
  const { attachmentMedia } = desk.data()
  const faulty: ChatMessage[] = []
  for (const row of rows) {
    const frame = parseMedia(row.text)
    if (!frame) continue
    const path = await attachmentMedia?.obtain(mediaFrameItems(frame)[0], 'file').catch(() => '')
    if (!path || readFileSync(path, 'utf8') !== frame.caption) faulty.push(row)
  }
  return faulty
}

export type Model = ReturnType<typeof createModel>

/** Who should have what, kept without any knowledge of how it gets there. */
export function createModel() {
  const written: Written[] = []
  /** By person, chat and kind, as it was set last. Of two devices that set it, either can win. */
  const marks = new Map<string, { readonly by?: Installation; readonly value?: boolean }>()
  /** By group and DID. Whoever is not here is in it from the beginning. */
  const places = new Map<string, Place>()
  /** From this text on, everybody knows who is in which group. */
  let settledAt = Number.POSITIVE_INFINITY

  function noteSent(row: ChatMessage): void {
    const text = written[numberOf(row)]
    if (text && ['sent', 'delivered', 'read'].includes(row.status ?? '')) text.isSent = true
  }

  const isDue = ({ isSent, isLate }: Written): boolean => isSent && !isLate

  /** Answers the numbers of the texts that somebody must have, and of those that they must not. */
  function duties(chat: string, did: string, shown: readonly number[]) {
    const { isIn = true, since, removedBy } = places.get(`${chat} ${did}`) ?? { since: 0 }
    const numbers = [...written.keys()].filter((number) => written[number].chat === chat)
    const later = numbers.filter((number) => number >= since)
    /** Who has come later shares no key yet with some of the others, but then misses none. */
    const isReached = (number: number) =>
      since === 0 ||
      number >= settledAt ||
      later.some(
        (each) => each < number && written[each].by === written[number].by && shown.includes(each),
      )
    return {
      due: isIn ? later.filter((number) => isDue(written[number]) && isReached(number)) : [],
      secret: isIn
        ? []
        : later.filter((number) => number >= settledAt || written[number].by === removedBy),
    }
  }

  /** Changes reach those who were there all the time, from those who were. */
  const isSteady = (chat: string, ...dids: readonly string[]): boolean =>
    dids.every((did) => !places.has(`${chat} ${did}`))

  /** A mark in a group means all texts of a device up to the last one that somebody has. */
  const wasSeen = (number: number): boolean =>
    written.some(({ by, chat, seenBy }, other) => {
      const text = written[number]
      const isCovered =
        !chat.includes(' ') && other > number && by === text.by && chat === text.chat
      return (other === number || isCovered) && seenBy.size > 0
    })

  function lacksReaction(row: ChatMessage, chat: string, reader: string): boolean {
    const shown = Object.values(row.reactions ?? {}).flat()
    return [...(written[numberOf(row)]?.reactions ?? [])].some(
      ({ did, emoji }) => isSteady(chat, reader, did) && !shown.includes(emoji),
    )
  }

  function lacksEdit(row: ChatMessage, chat: string, reader: string): boolean {
    const { by, edited } = written[numberOf(row)] ?? {}
    return by !== undefined && isSteady(chat, reader, by.did) && versionOf(row) < edited
  }

  /** What is wrong with the chat as one installation of somebody has it. */
  function faultsIn(chat: string, did: string, all: readonly ChatMessage[]) {
    const messages = all.filter(({ system }) => !system)
    const numbers = messages.map(numberOf)
    const rows = messages.filter(({ status }) => status !== 'failed')
    const shown = rows.map(numberOf)
    const { due, secret } = duties(chat, did, shown)
    /** Files take their time, and pass nothing. */
    const texts = rows.filter(({ text }) => !isMediaPayload(text)).map(numberOf)
    /** Two devices can take one number in a private group: then nobody can tell which one is meant. */
    const anchors = rows.map(({ id }) => anchorOfRowId(id))
    const changeable = rows.filter(
      (_, index) => anchors.indexOf(anchors[index]) === anchors.lastIndexOf(anchors[index]),
    )
    const isOvertaken = (number: number, index: number) =>
      texts
        .slice(0, index)
        .some((above) => above > number && written[above]?.by === written[number]?.by)
    const faults: Record<string, unknown[]> = {
      lacks: due
        .filter((number) => !shown.includes(number))
        .map((number) => `${written[number].by.name}'s ${number}`),
      'has although they had gone': secret.filter((number) => shown.includes(number)),
      'has twice': numbers.filter((number, index) => numbers.indexOf(number) !== index),
      'cannot open': rows.filter(({ undecryptable }) => undecryptable).map(({ id }) => id),
      'still sends': rows.filter(({ status }) => status === 'sending').map(numberOf),
      'has from elsewhere': shown.filter((number) => written[number]?.chat !== chat),
      'has too far down': texts.filter(isOvertaken),
      'has without its last edit': changeable
        .filter((row) => lacksEdit(row, chat, did))
        .map(({ text }) => text),
      'shows as read, which nobody has': rows
        .filter((row) => row.status === 'read' && !wasSeen(numberOf(row)))
        .map(numberOf),
      'has without a reaction to': changeable
        .filter((row) => lacksReaction(row, chat, did))
        .map(numberOf),
    }
    return Object.entries(faults)
  }

  return {
    /** Answers the text to write. */
    write(by: Installation, chat: string): string {
      const isLate = !(places.get(`${chat} ${by.did}`) ?? { isIn: true }).isIn
      const events = { seenBy: new Set<string>(), reactions: new Set<Installation>() }
      const text = { by, chat, isSent: false, isLate, versions: 0, edited: 0, ...events }
      return `#${written.push(text) - 1}.0`
    },

    /** Answers the text that takes its place, and what to call when it has. */
    edit(row: ChatMessage): { readonly text: string; done(): void } {
      const number = numberOf(row)
      const text = written[number]
      const version = ++text.versions
      return {
        text: `#${number}.${version}`,
        done() {
          text.edited = Math.max(text.edited, version)
        },
      }
    },

    react(by: Installation, row: ChatMessage): void {
      written[numberOf(row)]?.reactions.add(by)
    },

    /** Of a chat in somebody's list. */
    async mark(
      who: Installation,
      chat: string,
      mark: Mark,
      value: boolean,
      change: () => Promise<void>,
    ) {
      const key = `${who.did} ${chat} ${mark}`
      const { by } = marks.get(key) ?? { by: who }
      marks.set(key, { by: by === who ? who : undefined })
      await change()
      if (marks.get(key)?.by === who) marks.set(key, { by: who, value })
    },

    read(did: string, rows: readonly ChatMessage[]): void {
      for (const row of rows) if (!row.fromMe) written[numberOf(row)]?.seenBy.add(did)
    },

    /** Somebody comes to a group, or goes. Of two changes at once, either can be the last. */
    async move(
      groupId: string,
      did: string,
      isIn: boolean,
      change: () => Promise<unknown>,
      removedBy?: Installation,
    ): Promise<void> {
      const key = `${groupId} ${did}`
      const isAlone = !places.get(key)?.isOpen
      const attempt: Place = { isOpen: true, since: written.length }
      places.set(key, attempt)
      for (const text of written) {
        if (text.chat === groupId && text.by.did === did) text.isLate = true
      }
      try {
        await change()
        if (isAlone && places.get(key) === attempt) {
          places.set(key, { isIn, since: written.length, removedBy })
        }
      } finally {
        attempt.isOpen = false
      }
    },

    /** Everybody has heard by now how the attempts have ended that nobody has seen succeed. */
    settle(isMember: (groupId: string, did: string) => boolean): void {
      settledAt = written.length
      for (const [key, place] of places) {
        const [groupId, did] = key.split(' ')
        if (place.isIn === undefined) {
          places.set(key, { isIn: isMember(groupId, did), since: settledAt })
        }
      }
    },

    isIn: (groupId: string, did: string): boolean => places.get(`${groupId} ${did}`)?.isIn ?? true,

    /** Remembers what this program ever shows as sent. */
    watch(desk: Desk): void {
      const { messages } = desk.core()
      messages.subscribe(() => {
        for (const { messages: rows } of messages.snapshot()) rows.forEach(noteSent)
      })
    },

    /** What is wrong with what this installation has. */
    async faultsOf({ name, did, desk }: Installation): Promise<string[]> {
      const running = desk()
      if (!running) return [`${name} does not run`]
      const histories = await historiesOf(running)
      await running.data().prefs.syncConvPrefs()
      const list = await listOf(running)
      const hasWrongMark = ({ id, ...conversation }: Conversation) =>
        MARKS.some((mark) => {
          const { value } = marks.get(`${did} ${chatOf(did, conversation)} ${mark}`) ?? {}
          return value !== undefined && list.find((entry) => entry.id === id)?.[mark] !== value
        })
      const chats = [...new Set(written.map(({ chat }) => chat))]
      const faults = await Promise.all(
        chats.map(async (chat) => {
          if (chat.includes(' ') && !chat.includes(did)) return []
          const rows = histories.find((each) => chatOf(did, each) === chat)?.messages ?? []
          const files = rows.filter(
            ({ status, text }) => status !== 'failed' && isMediaPayload(text),
          )
          const unopened = (await withoutFile(running, files)).map(numberOf)
          return [...faultsIn(chat, did, rows), ['cannot open the files of', unopened]].filter(
            ([, which]) => which.length > 0,
          )
        }),
      )
      const misplaced = histories.filter(hasWrongMark).map((each) => each.groupId ?? each.did)
      if (misplaced.length > 0) faults.push([['has wrong marks in the list', misplaced]])
      return faults.flat().map(([what, which]) => `${name} ${what}: ${which}`)
    },
  }
}
