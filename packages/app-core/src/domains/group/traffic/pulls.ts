import { type PullIndex, type PullReply, withRouteSelfHeal } from '../../../gateways/index.ts'
import {
  AppCoreError,
  bytesToB64,
  bytesToHex,
  createLaterTries,
  didHex,
  hasCode,
  hexToB64,
  type JsonRecord,
  mapConcurrent,
  messageOf,
} from '../../../lib/index.ts'
import type { Message } from '../../../lib/proto/index.ts'
import type { DeviceSession } from '../../identity/device/index.ts'
import { createPauses } from '../../message/chat/receive/index.ts'
import { heldMessageDisposition } from '../key-chain.ts'
import { groupKindOf } from '../records/index.ts'
import { type KeyScan, parseKeyScan, pullGroupPages, type ScanResult } from './key-scan.ts'
import { isGroupReceiptType } from './normal-transport.ts'
import {
  checkActive,
  createPageReader,
  type GroupPull,
  type ReceivingParts,
} from './page-reader.ts'
import type { GroupTrafficPorts } from './ports.ts'
import { privacyContentOf } from './privacy-transport.ts'
import { originOf } from './relay.ts'
import { createRound, UNANSWERED } from './round.ts'
import { addressOf } from './wire-message.ts'

const PAGE_SIZE = 50
const SYNC_CONCURRENCY = 5
/** Those who have a key that the last texts need may answer until then. */
const KEYS_COME_MS = 60_000
/** Nobody answers an account that was removed: only what was sent before is still on its way. */
const MAIL_COMES_MS = 4_000

/** Somebody waits until a group has been read, as it has ended for the account. */
interface Ending {
  readonly since: number
  readonly isToTheLast: boolean
  lookAgain(): void
}

/** Brings what groups said while nobody listened, from their stores to the timeline. */
export function createGroupPulls(ports: GroupTrafficPorts, parts: ReceivingParts) {
  const { engine, groups, keyring, timeline, services, visible, wire, keys } = ports
  const { timing, sameAccount } = engine
  const { opening } = parts
  const reader = createPageReader(ports, parts)
  const running = new Map<string, { again: boolean; result: Promise<boolean> }>()
  const later = createLaterTries((groupId) => pullGroup(groupId))
  const endings = new Map<string, Ending>()
  /** The groups of which all has come since this device connected. */
  const read = new Set<string>()
  /** Those that nobody can write to any more. */
  const readToTheLast = new Set<string>()

  function request(self: DeviceSession, groupId: string, cursor?: PullIndex): Promise<PullReply> {
    const address = addressOf(groupId)
    return withRouteSelfHeal(
      () => engine.invalidateSwarmCache('session', bytesToHex(address)),
      () => timing.timed('groupResolve', () => engine.resolveStoreForSession(address)),
      (base) =>
        timing.timed('groupNetwork', () =>
          engine.pullMessages(base, {
            did: hexToB64(didHex(self.did)),
            deviceId: hexToB64(self.deviceId),
            sessionId: bytesToB64(address),
            group: true,
            limit: PAGE_SIZE,
            ...(cursor && { startToPullIndex: cursor }),
          }),
        ),
    )
  }

  /** What makes no sense is left out: it must not keep the others from coming. */
  const readable = (messages: readonly JsonRecord[]): Message[] =>
    messages.flatMap((json) => {
      try {
        return [wire.wireToGroupMessage(json)]
      } catch (error) {
        console.warn('[pull] unreadable message left out:', messageOf(error))
        return []
      }
    })

  /** While one page is shown, this prepares the next. */
  async function pullPage(pull: GroupPull, cursor: PullIndex | undefined) {
    checkActive(pull)
    const reply = await request(pull.self, pull.groupId, cursor)
    checkActive(pull)
    const messages = readable(reply.messages)
    timing.countSync('pages', 1)
    timing.countSync('msgs', messages.length)
    const authored = messages.filter(({ messageType }) => !isGroupReceiptType(messageType))
    const accounts = new Set(authored.map(({ sender }) => bytesToHex(sender)))
    accounts.delete('')
    if (pull.kind === 'normal') await opening.warmGroupPageSenders(accounts, pull.isActive)
    return { messages, next: reply.maxPullIndex, end: reply.reachedEnd }
  }

  /** By which a message would be found here, to see whether it is. */
  function namesOf({ kind }: GroupPull, message: Message): string[] {
    const { deviceHex, seq } = originOf(message)
    const content = kind === 'privacy' ? privacyContentOf(message) : undefined
    if (!content) return [`${deviceHex}:${seq}`]
    return [`${bytesToHex(content.signPub)}:${seq}`, bytesToHex(content.nonce)]
  }

  async function revisit(pull: GroupPull, held: readonly number[]): Promise<boolean> {
    const { self, groupId, kind } = pull
    const first = await opening.firstReadableSeen(pull)
    for (const epoch of held) {
      if (heldMessageDisposition(epoch, kind, first) === 'skip') return true
      if (await keyring.getGroupKey(self.did, groupId, epoch)) return true
      if ((await keyring.lentGroupKeys(self.did, groupId, epoch)).length > 0) return true
      if (kind === 'normal' && pull.isActive()) opening.askForKey(groupId, epoch)
    }
    if (kind === 'privacy' && pull.isActive()) keys.maybeSendPrivacyKeyReq(groupId)
    return false
  }

  async function pullPages(pull: GroupPull): Promise<ScanResult> {
    const { self, groupId, kind, signHex } = pull
    const addressHex = bytesToHex(addressOf(groupId))
    const scanKey = `${addressHex}.keyscan${kind === 'privacy' ? `.${signHex}` : ''}`
    const pause = createPauses()
    const scan = parseKeyScan(await engine.loadCursor(self.did, scanKey))
    let hasScan = scan !== undefined
    let wasReady = false

    return pullGroupPages<Message>({
      cursor: await engine.loadCursor(self.did, addressHex),
      scan,
      pull: (cursor) => pullPage(pull, cursor),
      revisit: (held) => revisit(pull, held),

      async openPage(messages) {
        const round = createRound(ports, groupId, kind)
        await round.findRows(messages.flatMap((message) => namesOf(pull, message)))
        const page = await reader.openPage(pull, round)
        checkActive(pull)
        wasReady = timeline.isPersistReady()
        timeline.beginMergeBatch()
        return {
          async process(message) {
            checkActive(pull)
            await pause()
            try {
              return await reader.process(pull, page, message)
            } catch (error) {
              if (hasCode(error, UNANSWERED)) return 'unanswered'
              throw error
            }
          },
          close() {
            timeline.endMergeBatch()
            timeline.confirmSeenMessages()
          },
        }
      },

      async settle() {
        // What was shown while the timeline still loaded is gone by now.
        if (wasReady && (await timeline.flushWrites())) return
        throw new AppCoreError('ERR_GROUP_PULL_UNWRITTEN', 'the messages were not written')
      },

      async commit(cursor) {
        if (pull.isActive()) await engine.saveCursor(self.did, addressHex, cursor)
      },

      async saveScan(next: KeyScan | undefined) {
        if (!pull.isActive() || !(next || hasScan)) return
        hasScan = next !== undefined
        await engine.saveCursor(self.did, scanKey, { ...next })
      },
    })
  }

  /** Nothing for a group that was left, and where nobody can tell who the account is there. */
  async function begin(self: DeviceSession, groupId: string): Promise<GroupPull | undefined> {
    if (!groups.getMyGroup(groupId)) return
    const kind = await groupKindOf(ports, self.did, groupId)
    const gk = kind === 'privacy' ? await ports.gk.loadGk(self.did, groupId) : undefined
    if (!kind || (kind === 'privacy' && !gk)) return
    const signHex = gk ? bytesToHex(gk.sign.publicKey) : ''
    const isActive = () => sameAccount(self) && groups.getMyGroup(groupId) !== undefined
    return { self, groupId, kind, signHex, isActive }
  }

  function noteRead(groupId: string, ending: Ending | undefined): void {
    read.add(groupId)
    // Another one may want what came since this pull began.
    if (!ending || endings.get(groupId) !== ending) return
    endings.delete(groupId)
    if (ending.isToTheLast) readToTheLast.add(groupId)
    ending.lookAgain()
  }

  /** Answers whether the same account still runs at the end of it. */
  async function pullGroupOnce(groupId: string): Promise<boolean> {
    const self = engine.session()
    if (!self || !engine.deps() || !(await engine.waitForBlockList(self))) return false
    await visible.loadGroupVisibleFrom(self.did)
    const pull = await begin(self, groupId)
    if (!sameAccount(self)) return false
    const ending = endings.get(groupId)
    if (!pull) {
      noteRead(groupId, ending) // nothing here could open what it has
      return true
    }
    timing.countSync('groups', 1)
    let result: ScanResult
    do result = await timing.timed('groupParse', () => pullPages(pull))
    while (result.isReadable)
    // Members answer only what they have just heard: whoever joined while all were away asks again.
    const isKeyless = pull.kind === 'privacy' && !(await keyring.currentGroupKey(self.did, groupId))
    if (isKeyless && pull.isActive()) keys.maybeSendPrivacyKeyReq(groupId)
    const patienceMs = ending?.isToTheLast ? KEYS_COME_MS : MAIL_COMES_MS
    const mayOpenMore =
      result.isHeld && ending !== undefined && performance.now() - ending.since < patienceMs
    const isLeft = result.isUnanswered || mayOpenMore
    later.note(groupId, isLeft || isKeyless)
    const isRead = !isLeft && (ending !== undefined || !result.isHeld)
    if (isRead && sameAccount(self)) noteRead(groupId, ending)
    return sameAccount(self)
  }

  /** Runs passes as long as somebody has asked for one since the last began. */
  async function pullInTurn(key: string, groupId: string, self: DeviceSession): Promise<boolean> {
    try {
      for (;;) {
        const entry = running.get(key)
        if (entry) entry.again = false
        const result = await pullGroupOnce(groupId)
        if (!entry?.again || !sameAccount(self)) return result
      }
    } catch (error) {
      // The store may be back long before the next connection.
      if (sameAccount(self)) later.note(groupId, true)
      throw error
    } finally {
      running.delete(key)
    }
  }

  /** Whoever joins a pull gets one that began to read after they asked. */
  function pullGroup(groupId: string): Promise<boolean> {
    const self = engine.session()
    if (!self) return Promise.resolve(false)
    const key = `${self.did}/${groupId}`
    const current = running.get(key)
    if (current) {
      current.again = true
      return current.result
    }
    const { promise, resolve } = Promise.withResolvers<boolean>()
    running.set(key, { again: false, result: promise })
    resolve(pullInTurn(key, groupId, self))
    return promise
  }

  function inBackground(what: string, groupId: string, work: Promise<unknown>): void {
    work.catch((error) => {
      console.warn(`[relay-service] ${what} group=${groupId.slice(0, 8)}`, messageOf(error))
    })
  }

  async function syncGroup(self: DeviceSession, groupId: string): Promise<void> {
    const kind = await groupKindOf(ports, self.did, groupId)
    if (!sameAccount(self)) return
    if (kind === 'normal') {
      inBackground('预先补群钥失败', groupId, keys.recoverMissingGroupKey(groupId))
    }
    if (!(await pullGroup(groupId)) || !sameAccount(self)) return
    if (kind) inBackground('missing key not made', groupId, keys.makeMissingKey(groupId, kind))
    if (kind === 'normal') {
      inBackground('group state not read', groupId, services.refreshGroupState(groupId, self.did))
    }
    if (kind !== 'privacy' || groups.getMyGroup(groupId)?.role !== 'owner') return
    const hasKey = await keyring.currentGroupKey(self.did, groupId)
    if (!sameAccount(self)) return
    const work = hasKey ? keys.distributePrivacyGroupKey : keys.ownerRekeyPrivacyIfMissing
    inBackground('owner key recovery failed', groupId, work(groupId))
  }

  return {
    pullGroup,
    pullGroupOnce,

    /** Soon, for a message that could not be judged when it came live. */
    pullLater: (groupId: string): void => later.note(groupId, true),

    /** As `GroupReading` has it. */
    isRead(groupId: string, lookAgain: () => void, isToTheLast = false): boolean {
      if ((isToTheLast ? readToTheLast : read).has(groupId)) return true
      groups.setGroupEnding(groupId, true)
      inBackground('own removal not noted', groupId, keys.noteOwnRemoval(groupId))
      const before = endings.get(groupId)
      if (before && (before.isToTheLast || !isToTheLast)) {
        before.lookAgain = lookAgain
        return false
      }
      const since = before?.since ?? performance.now()
      endings.set(groupId, { since, isToTheLast, lookAgain })
      inBackground('last messages not read', groupId, pullGroup(groupId))
      return false
    },

    /** For when the account goes. */
    forgetLaterPulls(): void {
      later.forget()
      endings.clear()
      read.clear()
      readToTheLast.clear()
    },

    /** Never fails: each group is on its own. */
    async pullGroups(): Promise<void> {
      const self = engine.session()
      if (!self) return
      read.clear()
      keys.noteAbsence()
      services.flushPrivacyLeaves(self.did).catch((error) => {
        console.warn('[privacy] leaves not told:', messageOf(error))
      })
      await mapConcurrent(groups.getMyGroupIds(), SYNC_CONCURRENCY, async (groupId) => {
        if (!sameAccount(self)) return
        await syncGroup(self, groupId).catch((error) => {
          const about = `group=${groupId.slice(0, 8)}`
          console.warn(`[relay-service] 拉群失败 ${about}`, messageOf(error))
        })
      })
    },
  }
}
