import { AppCoreError, bytesToHex, didKey, hexToBytes, messageOf } from '../../../lib/index.ts'
import { decodeGroupBundle, type Message } from '../../../lib/proto/index.ts'
import type { ReceiptMark } from '../../message/chat/receipts/index.ts'
import type { PrivacyReadMark } from '../../message/flows/index.ts'
import { groupSenderOf } from '../engine.ts'
import { hasGrantOf, verifyGroupBundleSig } from './bundle.ts'
import type { GroupOpening } from './opening.ts'
import type { GroupTrafficPorts } from './ports.ts'
import { openPrivacyReadReferences, type PrivacyReadReceipt } from './private-reads.ts'
import { isAddressedTo, originOf } from './relay.ts'
import { askStore } from './round.ts'
import type { GroupSenders } from './senders.ts'
import { addressOf } from './wire-message.ts'

/** Of both kinds of group. */
const offline = () => new AppCoreError('ERR_PRIVACY_READ_OFFLINE', 'nobody can be told now')

export type GroupReceipts = ReturnType<typeof createGroupReceipts>

/** Who has read what. Every member gets each receipt, and most are about others' messages. */
export function createGroupReceipts(
  ports: GroupTrafficPorts,
  opening: GroupOpening,
  { placeOf }: Pick<GroupSenders, 'placeOf'>,
) {
  const { engine, keyring, groupState, timeline, push, wire } = ports

  /** The devices of the account that have written there. Others' marks need no further look. */
  const ownDevices = new Map<string, Promise<Set<string>>>()

  async function readOwnDevices(groupId: string): Promise<Set<string>> {
    const convId = timeline.conversationIdForGroup(groupId)
    return new Set(convId ? await timeline.sendingDevicesOf(convId) : [])
  }

  function ownDevicesIn(groupId: string): Promise<Set<string>> {
    const devices = ownDevices.get(groupId) ?? readOwnDevices(groupId)
    ownDevices.set(groupId, devices)
    devices.catch(() => ownDevices.delete(groupId))
    return devices
  }

  async function concernsOwn(groupId: string, marks: readonly ReceiptMark[]): Promise<boolean> {
    const own = engine.session()?.deviceId.toLowerCase()
    if (marks.some(({ deviceHex }) => deviceHex === own)) return true
    const others = await ownDevicesIn(groupId)
    return marks.some(({ deviceHex }) => others.has(deviceHex))
  }

  async function isGenuine(message: Message, groupId: string): Promise<boolean> {
    const origin = originOf(message)
    const bundle = decodeGroupBundle(message.messageContent)
    if (bytesToHex(bundle.groupId) !== groupId || !isAddressedTo(message, groupId)) return false
    const fits = (accountIk: string) => hasGrantOf(bundle, accountIk)
    const accountIk = await askStore(opening.resolveSenderKey(origin.senderHex, fits))
    return accountIk !== undefined && verifyGroupBundleSig(bundle, origin, accountIk)
  }

  return {
    /** Another device of the account has written there. */
    noteOwnDevice(groupId: string, deviceHex: string): void {
      ownDevices.get(groupId)?.then(
        (devices) => devices.add(deviceHex),
        () => {},
      )
    },

    /** For when the account goes. */
    forgetOwnDevices: (): void => ownDevices.clear(),

    async sendGroupReadReceipt(groupId: string, marks: readonly ReceiptMark[]): Promise<void> {
      const self = engine.session()
      const transport = engine.transport()
      if (marks.length === 0) return
      if (!self || !transport) throw offline()
      const place = await placeOf(groupId, self.deviceId)
      const keyEpoch = (await keyring.currentGroupKey(self.did, groupId))?.keyEpoch ?? 0
      if (!engine.sameAccount(self)) throw offline()
      const send = { transport, sender: groupSenderOf(self), groupId, ...place }
      await wire.publishGroupReadReceipt(send, keyEpoch, marks)
    },

    /** Fails where its author cannot be looked up now. */
    async applyGroupReadReceipt(groupId: string, message: Message): Promise<void> {
      const self = engine.session()
      const { ackMarks = [] } = message
      const { senderHex, deviceHex, seq } = originOf(message)
      // The cheapest first: in a large group hardly any receipt gets further.
      if (!self || senderHex === didKey(self.did)) return
      const marks = ackMarks.map(({ senderDeviceId, watermarkSeq }) => ({
        deviceHex: bytesToHex(senderDeviceId),
        seq: watermarkSeq,
      }))
      if (!(await concernsOwn(groupId, marks))) return
      // By account too, because anybody can claim a device id.
      const reader = `${groupId}|${senderHex}|${deviceHex}`
      const isNew = () => seq > (groupState.groupReadApplied.get(reader) ?? 0)
      if (!isNew() || !(await isGenuine(message, groupId))) return
      if (!isNew() || !engine.sameAccount(self)) return
      groupState.groupReadApplied.set(reader, seq)
      timeline.markGroupSentRead(groupId, marks)
    },

    async sendPrivacyGroupRead(
      groupId: string,
      marks: readonly PrivacyReadMark[],
      references: readonly string[],
    ): Promise<void> {
      const self = engine.session()
      const transport = engine.transport()
      if (!self || !transport || marks.length === 0) throw offline()
      const gk = await ports.gk.getGk(self.did, groupId)
      if (!gk) throw new AppCoreError('ERR_PRIVACY_READ_IDENTITY', 'no identity in this group')
      const current = await keyring.currentGroupKey(self.did, groupId)
      if (!current) throw new AppCoreError('ERR_PRIVACY_READ_KEY', 'no key of this group')
      const devTag = await push.devTagFor(bytesToHex(addressOf(groupId))).catch((error) => {
        const what = '取 dev_tag 失败,本条回执不带 ack_device(该设备可能重复收到推送):'
        console.warn(`[relay-service] ${what}`, messageOf(error))
        return undefined
      })
      const place = await placeOf(groupId, bytesToHex(gk.sign.publicKey))
      if (!engine.sameAccount(self)) throw offline()
      await wire.publishPrivacyReadReceipt(
        { transport, gk, groupId, ...place },
        marks.map(({ signPubHex, seq }) => ({ signPub: hexToBytes(signPubHex), seq })),
        devTag,
        { key: current.key, epoch: current.keyEpoch, references },
      )
    },

    /** Null for what is none. One that is about others' messages comes without marks, unchecked. */
    readPrivacyReceipt: (message: Message, ownSignHex: string): PrivacyReadReceipt | null =>
      wire.parsePrivacyReadReceipt(message, ({ marks }) =>
        marks.some(({ signPubHex }) => signPubHex === ownSignHex),
      ),

    /** Never fails. The reader stays unknown: only own messages can be found by a receipt. */
    async applyPrivacyReadReceipt(receipt: PrivacyReadReceipt, ownSignHex: string): Promise<void> {
      const self = engine.session()
      const { gid, exact } = receipt
      const marks = receipt.marks
        .filter(({ signPubHex }) => signPubHex === ownSignHex)
        .map(({ signPubHex: deviceHex, seq }) => ({ deviceHex, seq }))
      if (!self || marks.length === 0) return
      if (!exact) return timeline.markGroupSentRead(gid, marks)
      try {
        const key = await keyring.getGroupKey(self.did, gid, exact.epoch)
        const references = key && openPrivacyReadReferences(receipt, key)
        if (references && engine.sameAccount(self))
          timeline.markGroupSentRead(gid, marks, references)
      } catch (error) {
        console.warn('[privacy-read] references not opened:', messageOf(error))
      }
    },
  }
}
