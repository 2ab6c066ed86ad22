import { sha256 } from '../../../crypto/index.ts'
import {
  AppCoreError,
  asList,
  asRecord,
  asText,
  bytesToHex,
  concat,
  createSerialQueue,
  didHex,
  utf8,
} from '../../../lib/index.ts'
import type { SecretStore } from '../../../storage/index.ts'
import type { PrivacyGroupIdentity } from '../membership.ts'
import { pendingGroupWork } from '../pending-group-work.ts'
import { parseSecret } from './parse-secret.ts'

const ADMISSION = utf8('quorl:privacy-leave:v1')

/** Names one stay of the account in one group: whoever joins again has another identity. */
export const privacyAdmissionId = ({ sign }: Pick<PrivacyGroupIdentity, 'sign'>): string =>
  bytesToHex(sha256(concat(ADMISSION, sign.secretKey)))

/** The account has left. `signPub` holds the admission, whatever its name says. */
export interface PrivacyLeave {
  readonly groupId: string
  readonly signPub: string
}

const NOTICE = 'quorl.private-group-left.v1/'
const NOTICE_BODY = /^([0-9a-f]{32})\/([0-9a-f]{64})$/

/** What the account's other devices are told. It holds no key. */
export function encodePrivacyLeave(groupId: string, admissionId: string): Uint8Array {
  const body = `${groupId}/${admissionId}`
  if (NOTICE_BODY.test(body)) return utf8(NOTICE + body)
  throw new AppCoreError('ERR_PRIVACY_LEAVE_NOTICE', 'no group id and admission')
}

export function decodePrivacyLeave(notice: Uint8Array): PrivacyLeave | undefined {
  const text = new TextDecoder().decode(notice)
  if (!text.startsWith(NOTICE)) return
  const [, groupId, signPub] = NOTICE_BODY.exec(text.slice(NOTICE.length)) ?? []
  return groupId ? { groupId, signPub } : undefined
}

type SendLeave = (did: string, groupId: string, admissionId: string) => Promise<unknown>

const leavesKey = (did: string): string => `privgk-leaves.${didHex(did)}`
const admissionsKey = (did: string): string => `privgk-admissions.${didHex(did)}`

const parseStored = (text: string | null): unknown => (text ? parseSecret(text) : undefined)

const isSameLeave = (a: PrivacyLeave, b: PrivacyLeave): boolean =>
  a.groupId === b.groupId && a.signPub === b.signPub

export type PrivacyLeaveOutbox = ReturnType<typeof createPrivacyLeaveOutbox>

/** The notices of an account that its other devices have not been sent yet, and its last stays. */
export function createPrivacyLeaveOutbox(storage: SecretStore) {
  const inTurn = createSerialQueue()
  /** Whose queue is known to be empty: every pull asks. */
  const empty = new Set<string>()
  const flushOnce = pendingGroupWork<string, void>()

  async function readQueue(did: string): Promise<readonly PrivacyLeave[]> {
    if (empty.has(didHex(did))) return []
    const queue = asList(parseStored(await storage.get(leavesKey(did)))).map((entry) => {
      const { groupId, signPub } = asRecord(entry)
      return { groupId: asText(groupId), signPub: asText(signPub) }
    })
    if (queue.length === 0) empty.add(didHex(did))
    return queue
  }

  async function writeQueue(did: string, queue: readonly PrivacyLeave[]): Promise<void> {
    if (queue.length > 0) {
      empty.delete(didHex(did))
      await storage.set(leavesKey(did), JSON.stringify(queue))
    } else {
      await storage.remove(leavesKey(did))
      empty.add(didHex(did))
    }
  }

  const readAdmissions = async (did: string) =>
    asRecord(parseStored(await storage.get(admissionsKey(did))))

  /** Of one group, the last one at the end. Earlier versions kept only that. */
  const stays = (stored: unknown): readonly string[] =>
    typeof stored === 'string' ? [stored] : asList(stored).map(asText)

  async function sendAll(did: string, send: SendLeave): Promise<void> {
    for (const leave of await inTurn(() => readQueue(did))) {
      await send(did, leave.groupId, leave.signPub)
      await inTurn(async () => {
        const queue = await readQueue(did)
        await writeQueue(
          did,
          queue.filter((other) => !isSameLeave(other, leave)),
        )
      })
    }
  }

  return {
    enqueue: (did: string, groupId: string, admissionId: string): Promise<void> =>
      inTurn(async () => {
        const leave = { groupId, signPub: admissionId }
        const queue = await readQueue(did)
        if (queue.some((other) => isSameLeave(other, leave))) return
        await writeQueue(did, [...queue, leave])
      }),

    /**
     * Sends them in order, and ends with the first that fails: that one and the rest stay. What is
     * queued meanwhile waits for the next time.
     */
    flush: (did: string, send: SendLeave): Promise<void> =>
      flushOnce(did, () => sendAll(did, send)),

    rememberAdmission: (did: string, groupId: string, admissionId: string): Promise<void> =>
      inTurn(async () => {
        const admissions = await readAdmissions(did)
        const known = stays(admissions[groupId])
        if (known.at(-1) === admissionId) return
        const next = [...known.filter((other) => other !== admissionId), admissionId]
        await storage.set(admissionsKey(did), JSON.stringify({ ...admissions, [groupId]: next }))
      }),

    /** All that this device has heard of, the last one at the end. */
    admissions: (did: string, groupId: string): Promise<readonly string[]> =>
      inTurn(async () => stays((await readAdmissions(did))[groupId])),

    clear: (did: string): Promise<void> =>
      inTurn(async () => {
        await storage.remove(admissionsKey(did))
        await writeQueue(did, [])
      }),
  }
}
