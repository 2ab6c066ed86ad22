/*
 * Keeps, for one account on one device, the winning answer to each recent meeting invitation.
 * Binding comes first, since nothing is remembered without an owner; restoring then supplies the
 * store and feeds its rows through the same checks as live answers. Each accepted answer replaces
 * a later one, is written through a serial queue and wakes the listeners. Readers apply the time
 * window again, because an answer may have aged since it was taken in.
 */
import {
  asList,
  asRecord,
  createListeners,
  createSerialQueue,
  didKey,
  messageOf,
} from '../../lib/index.ts'

const CAPACITY = 64
const ANSWER_WINDOW_MS = 60_000
/**
 * Clocks of devices differ a little, so an answer may lie this far ahead of the server's time.
 */
const MAX_AHEAD_MS = 5_000
const DEVICE_ID = /^[0-9a-f]{32}$/
const KEY = 'conference-answers:v1:'

/** Which of the account's devices has answered a meeting's invitation. */
export interface MeetingAnswer {
  readonly meetingId: string
  readonly ts: number
  readonly deviceId: string
}

interface AnswerStore {
  get(key: string): Promise<unknown>
  set(key: string, rows: unknown): Promise<void>
}

type Sender = (inviterDid: string, meetingId: string) => Promise<number>

export type MeetingAnswers = ReturnType<typeof createMeetingAnswers>

/**
 * Gives undefined for whatever is malformed, as stored rows and live answers are both untyped
 * here. Number.isFinite refuses numeric strings too, so Number(ts) only settles the type.
 */
function parseAnswer(value: unknown): MeetingAnswer | undefined {
  const { meetingId, ts, deviceId } = asRecord(value)
  const isNamed = typeof meetingId === 'string' && meetingId !== ''
  const isOfDevice = typeof deviceId === 'string' && DEVICE_ID.test(deviceId)
  if (isNamed && isOfDevice && Number.isFinite(ts)) return { meetingId, ts: Number(ts), deviceId }
}

/** The first one wins, on all devices alike. */
const isEarlier = (a: MeetingAnswer, b: MeetingAnswer): boolean =>
  a.ts < b.ts || (a.ts === b.ts && a.deviceId <= b.deviceId)

/** Lets the account's other devices stop ringing once one of them has answered. */
export function createMeetingAnswers({ serverTimeNow }: { serverTimeNow(): number }) {
  const answers = new Map<string, MeetingAnswer>()
  const inTurn = createSerialQueue()
  const listeners = createListeners<[]>((error) =>
    console.warn('[conference-answer] listener failed:', messageOf(error)),
  )
  let owner = ''
  let device = ''
  let store: AnswerStore | undefined
  let sender: Sender | undefined

  // Both parts belong to the key, so two devices or accounts never share rows.
  const keyOf = () => `${KEY}${owner}:${device}`

  function persist(): void {
    // Key, rows and store are taken now and not when the queue gets to them: a later binding
    // clears the map and changes the key, and must not alter this write.
    const [key, rows, target] = [keyOf(), [...answers.values()], store]
    if (!target) return
    inTurn(() => target.set(key, rows)).catch((error) =>
      console.warn('[conference-answer] persist failed:', messageOf(error)),
    )
  }

  // Ignores silently what is malformed, outside the window or no better than what is held; only a
  // change is stored and announced.
  function rememberMeetingAnswer(given: unknown, now = serverTimeNow()): void {
    const answer = parseAnswer(given)
    if (!owner || !answer) return
    if (answer.ts > now + MAX_AHEAD_MS || answer.ts < now - ANSWER_WINDOW_MS) return
    for (const { meetingId, ts } of answers.values()) {
      if (ts < now - ANSWER_WINDOW_MS) answers.delete(meetingId)
    }
    const held = answers.get(answer.meetingId)
    // The comparison includes equality, so the same answer heard twice causes neither a write nor
    // a notice.
    if (held && isEarlier(held, answer)) return
    answers.set(answer.meetingId, answer)
    // Oldest means first inserted: a better answer for a known meeting keeps its place in the map.
    // One call adds at most one entry, so removing one is enough.
    const [oldest] = answers.keys()
    if (answers.size > CAPACITY) answers.delete(oldest)
    persist()
    listeners.emit()
  }

  function meetingAnswer(
    meetingId: string,
    invitedAt: number,
    now = serverTimeNow(),
  ): MeetingAnswer | null {
    const answer = answers.get(meetingId)
    // An answer from before the invitation belongs to an earlier ringing. At 70,000 an answer of
    // 10,000 still counts and one of 9,999 does not.
    const isValid = answer && answer.ts >= invitedAt && answer.ts >= now - ANSWER_WINDOW_MS
    return isValid ? answer : null
  }

  return {
    rememberMeetingAnswer,
    meetingAnswer,
    subscribeMeetingAnswers: listeners.add,

    /** What another device or account had heard of is forgotten here, and stays stored. */
    bindMeetingAnswers(did: string, deviceId: string): void {
      if (did === owner && deviceId === device) return
      owner = did
      device = deviceId
      answers.clear()
      listeners.emit()
    },

    async restoreMeetingAnswers(from: AnswerStore): Promise<void> {
      // Set before reading, so later answers are stored even if the read fails.
      store = from
      const key = keyOf()
      try {
        const rows = asList(await inTurn(() => from.get(key)))
        // The binding may have changed during the read; the rows of the former one are then
        // dropped.
        if (key === keyOf()) for (const row of rows) rememberMeetingAnswer(row)
      } catch (error) {
        console.warn('[conference-answer] restore failed:', messageOf(error))
      }
    },

    /** Completes when all that was remembered has been written, or could not be. */
    flushMeetingAnswers: (): Promise<void> => inTurn(() => {}),

    bindMeetingAnswerSender(send: Sender): void {
      sender = send
    },

    async sendMeetingAnswer(inviterDid: string, meetingId: string): Promise<number> {
      if (!sender) throw new Error('meeting answer sender unavailable')
      return sender(inviterDid, meetingId)
    },

    answeredOnOtherDevice(meetingId: string, invitedAt: number, now?: number): boolean {
      const answer = meetingAnswer(meetingId, invitedAt, now)
      return answer !== null && answer.deviceId !== device
    },

    /** Only a device itself can say that it has answered. */
    rememberAuthenticatedMeetingAnswer(
      answer: MeetingAnswer,
      senderDid: string,
      deviceHex: string,
    ): void {
      // didKey brings both forms of the account to one before they are compared.
      const isOwn = owner !== '' && didKey(senderDid) === didKey(owner)
      if (isOwn && answer.deviceId === deviceHex) rememberMeetingAnswer(answer)
    },

    forgetMeetingAnswerBefore(meetingId: string, invitedAt: number): void {
      const answer = answers.get(meetingId)
      // One given exactly at invitedAt stays, as meetingAnswer accepts it too.
      if (answer && answer.ts < invitedAt) answers.delete(meetingId)
    },
  }
}
