import { onTestFinished, vi } from 'vitest'
import { gatewaysOver } from '../../../../gateways/testing/gateways.ts'
import { testNetwork } from '../../../../gateways/testing/network.ts'
import type { SignedIn } from '../../../../gateways/testing/signed-in.ts'
import { signIn } from '../../../../gateways/testing/signed-in.ts'
import { AppCoreError, bytesToHex, didKey, groupTopic } from '../../../../lib/index.ts'
import { decodeMessage, type Message, MSG_TYPE } from '../../../../lib/proto/index.ts'
import { createDisk } from '../../../../storage/testing/disk.ts'
import { immortal, type Life } from '../../../../storage/testing/life.ts'
import type { DeviceSession } from '../../../identity/device/index.ts'
import { createGroupState } from '../../../message/chat/runtime/index.ts'
import {
  createConversationClocks,
  createSequences,
  type SendOptions,
} from '../../../message/chat/send/index.ts'
import { memoryStorage } from '../../../message/chat/session/testing/storage.ts'
import { adoptByProof } from '../../key-chain.ts'
import type { GroupKind } from '../../membership.ts'
import {
  createAnnouncedJoinState,
  createGroupKeyring,
  createPrivacyGk,
} from '../../records/index.ts'
import { groupsInMemory } from '../../records/testing/groups-in-memory.ts'
import {
  createWay,
  type Mail,
  NO_ANNOUNCEMENTS,
  receiveKeyMail,
} from '../../testing/between-devices.ts'
import { createGroupRelay, createGroupTransport } from '../../traffic/index.ts'
import { createGroupKeys, createRecoveryGate } from '../index.ts'

const nothing = async () => {}
const never = async (): Promise<never> => {
  throw new Error('not in this test')
}

interface Listener {
  readonly account: string
  receive(mail: Mail): Promise<void>
  hear(message: Message): Promise<void>
}

export type Device = ReturnType<Awaited<ReturnType<typeof groupPeople>>['start']>

/** Tells whether a device gets to the newest key of another one by what it has. */
export const reachesIn =
  (kind: GroupKind) =>
  async (device: Device, groupId: string, other: Device): Promise<boolean> => {
    const goal = (await other.readGroupKeys(other.did, groupId)).at(-1)
    const held = await device.readGroupKeys(device.did, groupId)
    if (!goal) return false
    const isGoal = (key: Uint8Array) => `${key}` === `${goal.key}`
    return (
      held.some(({ key }) => isGoal(key)) ||
      adoptByProof(held, goal.epoch, kind, groupId, isGoal) !== null
    )
  }

/**
 * For two devices of one account that do the same at once: within one millisecond, their requests
 * would be the same, and the store would take the second for the first one sent again.
 */
export function partMoments(): void {
  let last = Date.now()
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => ++last)
  onTestFinished(() => clock.mockRestore())
}

/** People over one service network, whose messages arrive at once, or when their device is there. */
export async function groupPeople() {
  const net = await testNetwork()
  const devices = new Set<Listener>()
  const clock = { ahead: 0 }
  const { begin, forget, quiet } = createWay<Listener>()
  /** Accounts that nothing can be sent to. */
  const unreachable = new Set<string>()
  const withoutDevices = new Set<string>()
  /** Accounts whose prekeys the store has, but that nobody can read. */
  const withoutPrekeys = new Set<string>()
  /** Accounts whose store answers once this has happened. */
  const silentUntil = new Map<string, Promise<void>>()
  const sent: Mail[] = []
  const heard: Message[] = []

  function start(
    account: SignedIn['account'] = net.phone.createAccount(),
    disk = createDisk(),
    life: Life = immortal,
    deviceId = account.device.deviceId,
  ) {
    const signedIn = signIn(net, account)
    const self = { ...signedIn.session, deviceId } as DeviceSession
    const { kv, secure } = memoryStorage(disk, life)
    const gateways = gatewaysOver(signedIn.store)
    const serverTimeNow = () => signedIn.clock.serverTimeNow() + clock.ahead
    const chatKv = () => kv
    const groups = groupsInMemory(serverTimeNow)
    const privacyConversations = new Set<string>()
    const notices: string[] = []

    async function sendPlaintext(
      to: string,
      body: Uint8Array,
      { messageType = 0 }: SendOptions = {},
    ): Promise<number> {
      await silentUntil.get(didKey(to))
      if (unreachable.has(didKey(to))) throw new Error('unreachable')
      if (withoutDevices.has(didKey(to))) throw new AppCoreError('ERR_NO_DEVICES', '')
      if (withoutPrekeys.has(didKey(to))) return -1
      const mail = { from: self.did, to, messageType, body }
      await life.write(`mail to ${to}`, async () => {
        sent.push(mail)
        for (const device of devices) {
          if (device !== own && [didKey(to), didKey(self.did)].includes(device.account)) {
            begin(device.receive(mail), device)
          }
        }
      })
      return sent.length
    }

    const publish = (_: string, payload: Uint8Array) =>
      life.write('group message', async () => {
        const message = { ...decodeMessage(payload), serverTimestamp: serverTimeNow() }
        heard.push(message)
        for (const device of devices) begin(device.hear(message), device)
      })

    const engine = {
      ...createSequences({ chatKv }),
      ...createConversationClocks({ chatKv }),
      chatKv,
      serverTimeNow,
      session: () => self,
      sameAccount: () => true,
      connected: () => true,
      deps: () => ({}),
      transport: () => ({ state: 'connected', publish, subscribe: () => () => {} }),
      sendPlaintext,
      storeListDevices: async () => [],
      pullPeerNow: nothing,
    }
    const gateway = {
      ...gateways,
      getGroup: vi.fn(gateways.getGroup),
      updateMembership: (...change: Parameters<typeof gateways.updateMembership>) =>
        life.write('membership', () => gateways.updateMembership(...change)),
      rekeyGroup: (groupId: string, epoch: number) =>
        life.write('rekey', () => gateways.rekeyGroup(groupId, epoch)),
      rekeyPrivacyGroup: (...rekey: Parameters<typeof gateways.rekeyPrivacyGroup>) =>
        life.write('rekey', () => gateways.rekeyPrivacyGroup(...rekey)),
      removePrivacyMember: (...removal: Parameters<typeof gateways.removePrivacyMember>) =>
        life.write('removal', () => gateways.removePrivacyMember(...removal)),
    }
    const keyring = createGroupKeyring(secure)
    const gk = createPrivacyGk(secure, nothing)
    const announcedJoins = createAnnouncedJoinState(kv)
    const timeline = {
      conversationKind: (groupId: string) =>
        privacyConversations.has(groupId) ? ('privacy' as const) : undefined,
      addGroupConversation() {},
      flushOutboxForGroup: vi.fn(nothing),
    }
    const traffic = {
      pullGroup: vi.fn(async () => true),
      isRead: () => true,
      refreshGroupSubs() {},
      broadcastGroupSystem: async (_: string, text: string) => void notices.push(text),
      async privacyIdentityMatches(_: DeviceSession, groupId: string, signPub: string) {
        const own = groups.getMyGroup(groupId) && (await gk.getGk(self.did, groupId))
        return own !== undefined && bytesToHex(own.sign.publicKey) === signPub
      },
    }
    const wire = createGroupTransport(
      createGroupRelay({ sealGroupOutgoing: never, openGroupIncoming: never }),
      { parseMsgType: () => 0 },
    )
    const keyRecoveryGate = createRecoveryGate({ serverTimeNow })
    const groupState = createGroupState({
      ...engine,
      ...gateway,
      ...groups,
      ...NO_ANNOUNCEMENTS,
      ...traffic,
      keyRecoveryGate,
      firstReadableEpoch: ({ joinedEpoch }) => joinedEpoch,
      checkPrivacyMembership: (session) => keys.checkPrivacyMembership(session),
      sendPrivacyKeyReq: (groupId) => keys.sendPrivacyKeyReq(groupId),
      serveGroupKey: (...admission) => keys.serveGroupKey(...admission),
    })
    const keys = createGroupKeys({
      engine,
      gateway,
      privacyGateway: gateway,
      groups,
      keyring,
      gk,
      announcedJoins,
      announcements: NO_ANNOUNCEMENTS,
      groupState,
      timeline,
      people: {
        memberLabel: async (did) => didKey(did).slice(0, 3),
        memberNames: async (did) => [didKey(did).slice(0, 3), `friend ${didKey(did)}`],
      },
      services: { confirmInviteApplication: nothing },
      wire,
      keyRecoveryGate,
      traffic: () => traffic,
    })
    onTestFinished(keys.forgetLaterDebts)

    const own: Listener = {
      account: didKey(self.did),
      receive: (mail) => receiveKeyMail(self.did, keys, mail),
      async hear(message: Message): Promise<void> {
        if (message.messageType === MSG_TYPE.PRIVACY_KEY_UPDATE) {
          keys.notePrivacyKeyUpdateSeen(message, true)
          await keys.claimPrivacyKeyUpdate(message, true)
          return
        }
        const request = wire.parsePrivacyKeyReq(message)
        if (request) keys.answerPrivacyKeyReq(message, request, true)
      },
    }
    devices.add(own)

    return {
      ...engine,
      ...gateway,
      ...groups,
      ...keyring,
      ...gk,
      ...announcedJoins,
      ...timeline,
      ...traffic,
      ...groupState,
      ...keys,
      wire,
      account,
      disk,
      did: self.did,
      self,
      notices,
      privacyConversations,
      /** The program has ended. What it still waits for never comes. */
      leaveNetwork(): void {
        devices.delete(own)
        forget(own)
        keys.forgetLaterDebts()
      },
      /** By epoch, in hex. */
      async keysOf(groupId: string): Promise<Record<number, string>> {
        const held = await keyring.readGroupKeys(self.did, groupId)
        return Object.fromEntries(held.map(({ epoch, key }) => [epoch, bytesToHex(key)]))
      },
    }
  }

  return {
    net,
    start,
    quiet,
    clock,
    unreachable,
    withoutDevices,
    withoutPrekeys,
    silentUntil,
    sent,
    heard,
    groupTopic,
  }
}
