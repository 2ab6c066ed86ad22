import { readFileSync } from 'node:fs'
import {
  type ChatMessage,
  type Conversation,
  isMediaPayload,
  mediaFrameItems,
  parseMedia,
  parseReply,
} from '@quorl/app-core/domains/message'
import { listOf } from './chats.ts'
import type { Desk } from './desk.ts'
import { memberOf } from './groups.ts'
import { createChoices } from './random-days-choices.ts'
import { createMembership } from './random-days-membership.ts'
import type { Installation } from './random-days-people.ts'

/** What somebody has written. Its text is its number, and that of its version. */
interface Written {
  readonly by: Installation
  readonly chat: string
  /** Whether a program has ever shown that it was sent. */
  isSent: boolean
  /** Whether its writer was muted or blocked, not in the group, or has left since: nobody need show it. */
  isVain: boolean
  /** Whether its reader knew its writer to be blocked, and has not changed that since. */
  isRefused: boolean
  /** Whether it was sent again, perhaps after later ones. */
  isLate: boolean
  /** The text that it answers. */
  readonly answers?: number
  /** How often it was edited, and the last edit that its writer has seen succeed. */
  versions: number
  edited: number
  /** The first edit that may show: of two that were made at once, either can leave last. */
  least: number
  /** Who has ever had it: people by their DID, and their devices by name. */
  readonly hadBy: Set<string>
  /** Who had it when they marked its chat as read. */
  readonly seenBy: Set<string>
  /** Who has ever reacted to it. */
  readonly reactors: Set<Installation>
}

export const wordsOf = ({ text }: Pick<ChatMessage, 'text'>): string =>
  parseReply(text)?.text ?? parseMedia(text)?.caption ?? text

const numberIn = (words: string): number => Number(/#(\d+)/.exec(words)?.[1])
const numberOf = (row: ChatMessage): number => numberIn(wordsOf(row))
const versionOf = (row: ChatMessage): number => Number(/#\d+\.(\d+)/.exec(wordsOf(row))?.[1])

const anchorOfRowId = (id: string): string => id.split('~', 1)[0]

/** The same for everybody who is in the chat. */
export const chatOf = (
  did: string,
  { groupId, did: peer }: Pick<Conversation, 'groupId' | 'did'>,
) => groupId ?? [did, peer].sort().join(' ')

/** Somebody's key in a private group, which they have for one stay. */
const identityOf = ({ id }: ChatMessage) => /^[0-9a-f]{64}(?=:)/.exec(id)?.[0]

/** What was on its way as its writer was removed from a private group leaves again once they are back. */
function isRepeated(row: ChatMessage, other: ChatMessage): boolean {
  const [first, second] = [identityOf(other), identityOf(row)]
  return first !== undefined && second !== undefined && first !== second
}

const MARKS = ['pinned', 'muted'] as const
export type Mark = (typeof MARKS)[number]

/** Everything that is stored of the conversations, as it comes when somebody scrolls up to these. */
async function historiesOf(
  desk: Desk,
  isSought: (row: ChatMessage) => boolean,
): Promise<readonly Conversation[]> {
  const { messages } = desk.core()
  for (const { id } of messages.snapshot()) {
    while (messages.getConversation(id)?.hasMore) await messages.loadOlderMessages(id)
    const rows = messages.getConversation(id)?.messages.filter(isSought) ?? []
    const ids = rows.map((row) => row.id)
    await desk.data().actions.reconcile(id, ids, { cancelled: false })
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
    const path = await attachmentMedia.obtain(mediaFrameItems(frame)[0], 'file').catch(() => '')
    if (!path || readFileSync(path, 'utf8') !== frame.caption) faulty.push(row)
  }
  return faulty
}

export type Model = ReturnType<typeof createModel>

/** Who should have what, kept without any knowledge of how it gets there. */
export function createModel() {
  const written: Written[] = []
  /** Whose they are, by name. */
  const devices = new Map<string, string>()
  /** Of chats in people's lists, by person, chat and kind. */
  const marks = createChoices()
  /** By text and emoji. */
  const reactions = createChoices()
  /** By installation and text: whether it is sure to be gone. */
  const deletions = new Map<string, boolean>()
  const { placeOf, isSteady, ...membership } = createMembership(() => written.length)
  /** From this text on, everybody knows who is in which group. */
  let settledAt = Number.POSITIVE_INFINITY

  const numbersIn = (chat: string): number[] =>
    [...written.keys()].filter((number) => written[number].chat === chat)

  function noteShown(name: string, did: string, row: ChatMessage): void {
    const text = written[numberOf(row)]
    text?.hadBy.add(did).add(name)
    if (text && ['sent', 'delivered', 'read'].includes(row.status ?? '')) text.isSent = true
  }

  const isDue = ({ isSent, isVain }: Written): boolean => isSent && !isVain

  const mayWrite = (chat: string, did: string): boolean =>
    placeOf(chat, did).isIn === true && !membership.isMuted(chat, did)

  function noteDeleted(who: Installation, numbers: readonly number[], isSure: boolean): void {
    for (const number of numbers) {
      const key = `${who.name} ${number}`
      deletions.set(key, isSure || deletions.get(key) === true)
    }
  }

  /** Answers the numbers of the texts that somebody must have, and of those that they must not. */
  function duties(chat: string, { did, name }: Installation, shown: readonly number[]) {
    const { isIn, since, by } = placeOf(chat, did)
    const later = numbersIn(chat).filter((number) => number >= since)
    /** Who has come later shares no key yet with some of the others, but then misses none. */
    const isReached = (number: number) =>
      since === 0 ||
      number >= settledAt ||
      later.some((each) => {
        const { by, isLate } = written[each]
        return each < number && by === written[number].by && !isLate && shown.includes(each)
      })
    const isKept = (number: number) => !deletions.has(`${name} ${number}`)
    return {
      due: isIn
        ? later.filter((number) => isDue(written[number]) && isReached(number) && isKept(number))
        : [],
      secret:
        isIn === false
          ? later.filter((number) => number >= settledAt || written[number].by === by)
          : [],
    }
  }

  /**
   * A mark means all that a device has written up to the last one that somebody has: in a group, and
   * elsewhere for a file that was sent again. Only those who have come later, or did not hear its writer
   * then, mark what they lack.
   */
  function wasSeen(row: ChatMessage): boolean {
    const number = numberOf(row)
    const { by, chat, hadBy, seenBy, isVain } = written[number]
    const later = written.filter(
      (other, at) => at > number && other.by === by && other.chat === chat,
    )
    const isCovered = !chat.includes(' ') || isMediaPayload(row.text)
    const readers = isCovered ? later.flatMap((other) => [...other.seenBy]) : []
    return (
      seenBy.size > 0 || readers.some((did) => isVain || hadBy.has(did) || !isSteady(chat, did))
    )
  }

  /**
   * One that was taken back need only stay away where that was done. Others may have heard of it before
   * they hear of the reaction itself, and forget that with a restart.
   */
  function hasWrongReactions(row: ChatMessage, chat: string, reader: Installation): boolean {
    const number = numberOf(row)
    const shown = Object.values(row.reactions ?? {}).flat()
    return [...(written[number]?.reactors ?? [])].some(({ did, emoji }) => {
      const { by, value } = reactions.get(`${number} ${emoji}`) ?? {}
      const isSure = value === false ? by === reader : isSteady(chat, reader.did, did)
      return value !== undefined && isSure && shown.includes(emoji) !== value
    })
  }

  /** An answer says what it answers, and leads there, whatever has become of that since. */
  function hasWrongQuote(row: ChatMessage, rows: readonly ChatMessage[]): boolean {
    const { answers } = written[numberOf(row)] ?? {}
    const { quote } = parseReply(row.text) ?? {}
    if (answers === undefined || !quote) return answers !== undefined || quote !== undefined
    const answered = rows.find((each) => numberOf(each) === answers)
    const isFound = !answered || anchorOfRowId(answered.id) === anchorOfRowId(quote.id)
    return numberIn(quote.digest) !== answers || !isFound
  }

  function lacksEdit(row: ChatMessage, chat: string, reader: string): boolean {
    const { by, least } = written[numberOf(row)] ?? {}
    return by !== undefined && isSteady(chat, reader, by.did) && versionOf(row) < least
  }

  /** What is wrong with the chat as one installation of somebody has it. */
  function faultsIn(chat: string, who: Installation, all: readonly ChatMessage[]) {
    const { did, name } = who
    const messages = all.filter(({ system }) => !system)
    const numbers = messages.map(numberOf)
    const rows = messages.filter(({ status }) => status !== 'failed')
    const shown = rows.map(numberOf)
    const { due, secret } = duties(chat, who, shown)
    /** One that left just as its program died can stand as failed: its writer sends it again, or not. */
    const failedFiles = messages
      .filter(({ status, text }) => status === 'failed' && isMediaPayload(text))
      .map(numberOf)
    /** Files take their time, and pass nothing. */
    const texts = rows
      .filter((row) => !isMediaPayload(row.text) && !written[numberOf(row)]?.isLate)
      .map(numberOf)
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
        .filter((number) => !shown.includes(number) && !failedFiles.includes(number))
        .map((number) => `${written[number].by.name}'s ${number}`),
      'has although they had gone': secret.filter((number) => shown.includes(number)),
      'has twice': messages
        .filter((row, index) =>
          messages
            .slice(0, index)
            .some((other) => numberOf(other) === numberOf(row) && !isRepeated(row, other)),
        )
        .map(numberOf),
      'cannot open': rows.filter(({ undecryptable }) => undecryptable).map(({ id }) => id),
      'still sends': rows.filter(({ status }) => status === 'sending').map(numberOf),
      'has from elsewhere': shown.filter((number) => written[number]?.chat !== chat),
      'has too far down': texts.filter(isOvertaken),
      'has without its last edit': changeable
        .filter((row) => lacksEdit(row, chat, did))
        .map(({ text }) => text),
      'shows as read, which nobody has': rows
        .filter((row) => row.status === 'read' && !wasSeen(row))
        .map(numberOf),
      'has with wrong reactions': changeable
        .filter((row) => hasWrongReactions(row, chat, who))
        .map(numberOf),
      'has with a wrong quote': rows.filter((row) => hasWrongQuote(row, rows)).map(numberOf),
      'has although it was deleted': numbers.filter((number) => deletions.get(`${name} ${number}`)),
      'has although they are blocked': numbers.filter(
        (number) => written[number]?.isRefused && written[number].by.did !== did,
      ),
    }
    return Object.entries(faults)
  }

  return {
    ...membership,

    /** Answers the text to write. */
    write(by: Installation, chat: string, answered?: ChatMessage): string {
      const answers = answered && numberOf(answered)
      const people = {
        hadBy: new Set<string>(),
        seenBy: new Set<string>(),
        reactors: new Set<Installation>(),
      }
      const number = written.push({
        by,
        chat,
        isSent: false,
        isVain: !mayWrite(chat, by.did),
        isRefused: membership.isBlocked(chat, by.did),
        isLate: false,
        answers,
        versions: 0,
        edited: 0,
        least: 0,
        ...people,
      })
      console.info(`${by.name} writes ${number - 1}`)
      return `#${number - 1}.0`
    },

    sendAgain(row: ChatMessage): void {
      const text = written[numberOf(row)]
      text.isVain = !mayWrite(text.chat, text.by.did)
      text.isLate = true
    },

    /** Answers the text that takes its place, and what to call when it has. */
    edit(row: ChatMessage): { readonly text: string; done(): void } {
      const number = numberOf(row)
      const text = written[number]
      const version = ++text.versions
      const least = text.edited + 1
      return {
        text: `#${number}.${version}`,
        done() {
          text.edited = Math.max(text.edited, version)
          text.least = Math.max(text.least, least)
        },
      }
    },

    async react(
      who: Installation,
      row: ChatMessage,
      isAdded: boolean,
      change: () => Promise<unknown>,
    ): Promise<void> {
      const number = numberOf(row)
      written[number]?.reactors.add(who)
      await reactions.set(who, `${number} ${who.emoji}`, isAdded, change)
    },

    /** Of a chat in somebody's list. */
    mark: (
      who: Installation,
      chat: string,
      mark: Mark,
      value: boolean,
      change: () => Promise<unknown>,
    ): Promise<void> => marks.set(who, `${who.did} ${chat} ${mark}`, value, change),

    /** From one device. Whoever does that has seen it. */
    async delete(who: Installation, row: ChatMessage, change: () => Promise<unknown>) {
      const number = numberOf(row)
      written[number]?.seenBy.add(who.did)
      noteDeleted(who, [number], false)
      await change()
      noteDeleted(who, [number], true)
    },

    /** From one device. What that has shown stays away; what comes meanwhile may go too. */
    async deleteChat(who: Installation, chat: string, change: () => Promise<unknown>) {
      const shown = numbersIn(chat).filter((number) => written[number].hadBy.has(who.name))
      noteDeleted(who, numbersIn(chat), false)
      await change()
      noteDeleted(who, numbersIn(chat), false)
      noteDeleted(who, shown, true)
    },

    /**
     * What these have not had yet comes late, or never if the stores have forgotten it. Who reads a later
     * text first is taken to have read it too.
     */
    noteMissed(away: readonly Installation[], areForgotten: boolean): void {
      for (const who of away) {
        const missed = [...written.keys()].filter((number) => !written[number].hadBy.has(who.name))
        for (const number of missed) written[number].seenBy.add(who.did)
        if (areForgotten) noteDeleted(who, missed, false)
      }
    },

    read(did: string, rows: readonly ChatMessage[]): void {
      for (const row of rows) if (!row.fromMe) written[numberOf(row)]?.seenBy.add(did)
    },

    move(...change: Parameters<typeof membership.move>): Promise<void> {
      const [groupId, did] = change
      for (const text of written) {
        if (text.chat === groupId && text.by.did === did) text.isVain = true
      }
      return membership.move(...change)
    },

    /** What has not left yet may be too late. */
    mute(...change: Parameters<typeof membership.mute>): Promise<void> {
      const muting = membership.mute(...change)
      for (const text of written) {
        if (!text.isSent && membership.isMuted(text.chat, text.by.did)) text.isVain = true
      }
      return muting
    },

    /** What has not arrived everywhere may never do so, or only once that has ended. */
    block(...change: Parameters<typeof membership.block>): Promise<void> {
      const blocking = membership.block(...change)
      const [{ did }, chat, whom] = change
      const names = [...devices].flatMap(([name, owner]) => (owner === did ? [name] : []))
      for (const text of written) {
        if (text.chat !== chat || text.by.did !== whom) continue
        if (names.some((name) => !text.hadBy.has(name))) text.isVain = true
        text.isRefused = false
      }
      return blocking
    },

    settle(isMember: (groupId: string, did: string) => boolean): void {
      settledAt = written.length
      membership.settle(isMember)
    },

    /** Remembers what this program of somebody ever shows. */
    watch(name: string, did: string, desk: Desk): void {
      devices.set(name, did)
      const { messages } = desk.core()
      messages.subscribe(() => {
        for (const { messages: rows } of messages.snapshot()) {
          for (const row of rows) noteShown(name, did, row)
        }
      })
    },

    /** What is wrong with what this installation has. */
    async faultsOf(who: Installation): Promise<string[]> {
      const { name, did, desk } = who
      const running = desk()
      if (!running) return [`${name} does not run`]
      const histories = await historiesOf(
        running,
        (row) => (written[numberOf(row)]?.reactors.size ?? 0) > 0,
      )
      await running.data().prefs.syncConvPrefs()
      const list = await listOf(running)
      const hasWrongMark = ({ id, ...conversation }: Conversation) =>
        MARKS.some((mark) => {
          const { value } = marks.get(`${did} ${chatOf(did, conversation)} ${mark}`) ?? {}
          const entry = list.find((each) => each.id === id)
          // What another device writes does not bring a deleted chat back to the list.
          return entry && value !== undefined && entry[mark] !== value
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
          return [...faultsIn(chat, who, rows), ['cannot open the files of', unopened]].filter(
            ([, which]) => which.length > 0,
          )
        }),
      )
      const namesOf = (chats: readonly Conversation[]) =>
        chats.map((each) => each.groupId ?? each.did)
      const places = histories.map((each) => chatOf(did, each))
      const doubled = histories.filter((_, index) => places.indexOf(places[index]) !== index)
      if (doubled.length > 0) faults.push([['has a second chat of', namesOf(doubled)]])
      const misplaced = histories.filter(hasWrongMark)
      if (misplaced.length > 0) faults.push([['has wrong marks in the list', namesOf(misplaced)]])
      /** Whoever was removed keeps what was said; whoever leaves does not want it. */
      const isLeft = ({ groupId = '' }: Conversation) => {
        const { isIn, by } = placeOf(groupId, did)
        return isIn === false && by?.did === did
      }
      const left = histories.filter(isLeft)
      if (left.length > 0) faults.push([['still has what they left', namesOf(left)]])
      const isOpen = ({ groupId = '' }: Conversation) =>
        !membership.isIn(groupId, did) && memberOf(running, groupId).permission().allowed
      // A text that they cannot read any more tells them.
      const open = settledAt < written.length ? histories.filter(isOpen) : []
      if (open.length > 0) faults.push([['can still write to what they are not in', namesOf(open)]])
      return faults.flat().map(([what, which]) => `${name} ${what}: ${which}`)
    },
  }
}
