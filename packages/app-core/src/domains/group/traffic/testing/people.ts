/*
 * Runs several devices inside one test over a shared network, clock and topic bus. Bytes that a
 * device publishes go through the intake, which stamps them, and then to each listener on their
 * topic; keys travel apart from that, as mail between inboxes. Deliveries are begun and not
 * awaited, so a test awaits quiet() before it looks at another device. A device is started first
 * and then put into a group by one of the two makers, which leave it with the group's key and its
 * own role.
 */
import { onTestFinished } from 'vitest'
import { createIntake } from '../../../../../../../dev-network/src/store/intake.ts'
import { anonSignCanonical, genGk } from '../../../../crypto/index.ts'
import {
  createAccountGateway,
  createMessageGateway,
  privacyCanon,
} from '../../../../gateways/index.ts'
import { gatewaysOver } from '../../../../gateways/testing/gateways.ts'
import { testNetwork } from '../../../../gateways/testing/network.ts'
import { signIn } from '../../../../gateways/testing/signed-in.ts'
import { bytesToB64, bytesToHex, didKey, normalizeDid } from '../../../../lib/index.ts'
import { createDisk } from '../../../../storage/testing/disk.ts'
import type { DeviceSession } from '../../../identity/device/index.ts'
import { createMessageDeps, createMessageEngine } from '../../../message/chat/runtime/index.ts'
import { memoryStorage } from '../../../message/chat/session/testing/storage.ts'
import { temporaryInstallation } from '../../../message/testing/temporary.ts'
import { createWay, type Mail, receiveKeyMail } from '../../testing/between-devices.ts'
import { createGroupDevice } from './device.ts'

/** What outlives a run of a device's program. */
export const newDisk = () => ({
  files: createDisk(),
  installation: temporaryInstallation(),
  isFull: false,
})

/** People over one service network, each with the messages of their groups as the program has them. */
export async function groupPeople() {
  const net = await testNetwork()
  // The getter is read anew at each use, so raising ahead moves the time for the intake and all
  // devices together: with ahead at 60_000 everything happens a minute later. Copying now into a
  // variable would freeze it.
  const clock = {
    ahead: 0,
    get now() {
      return Date.now() + this.ahead
    },
  }
  const intake = createIntake({ state: net.state, now: () => clock.now })
  // Each subscription is an object of its own, so releasing one leaves another on the same topic
  // in place, even with the same function.
  const listeners = new Set<{ topic: string; take(payload: Uint8Array): unknown }>()
  const inboxes = new Map<object, (mail: Mail) => Promise<void>>()
  const { begin, quiet } = createWay()

  /** Puts bytes on a topic, as anybody can. */
  function publish(topic: string, payload: Uint8Array): void {
    // Listeners get the payload that the intake gives back, not the one passed in. If it gives
    // back nothing, nobody hears anything.
    for (const { contentTopic, payload: stamped } of intake.take(topic, payload)) {
      // The publisher's own listener is served too. What a listener returns is handed to begin, so
      // publish returns before the work is done.
      for (const { topic: heard, take } of listeners)
        if (heard === contentTopic) begin(take(stamped))
    }
  }

  // Without arguments each call makes a new person with an empty disk. Passing the account and
  // disk of an ended device starts its next run; passing the same account with another deviceId
  // and a fresh disk gives that person a second device.
  async function start(
    account = net.phone.createAccount(),
    disk = newDisk(),
    deviceId = account.device.deviceId,
  ) {
    const { files, installation } = disk
    const services = signIn(net, account, files.preferences)
    // The given deviceId must come after the spread, or two devices of one account would both
    // carry the id from the session.
    const self = { ...services.session, deviceId } as DeviceSession
    const { kv, secure } = memoryStorage(files)
    const deps = createMessageDeps()
    deps.configureMessageDeps({ kv, secure })
    const serverTimeNow = () => clock.now
    // The shared clock has to come last, so that it replaces any clock of the engine's own and a
    // change of ahead is felt here too.
    const engine = {
      ...createMessageEngine({ deps, services, accounts: createAccountGateway(services.store) }),
      serverTimeNow,
    }
    // One variable serves the device, its inbox, goOffline and comeBack. It is passed on as a
    // function because a plain value would stay true for good.
    let isOnline = true
    const transport = {
      state: 'connected',
      publish: async (topic: string, payload: Uint8Array) => publish(topic, payload),
      subscribe(topic: string, take: (payload: Uint8Array) => unknown) {
        const listener = { topic, take }
        listeners.add(listener)
        return () => listeners.delete(listener)
      },
    }
    // Only the identity of this object counts. The account would not do as a key, since two
    // devices of one person need an inbox each.
    const own = {}
    const { all, ports, keys, traffic, state, stop, storage } = await createGroupDevice({
      self,
      engine,
      gateways: { ...gatewaysOver(services.store), ...createMessageGateway(services.store) },
      files,
      installation,
      clock,
      transport,
      isOnline: () => isOnline,
      // Asked at each call, so a test can fill the disk in the middle of a run by setting isFull
      // on it.
      isFull: () => disk.isFull,
      async sendPlaintext(to, body, { messageType = 0 } = {}) {
        const mail = { from: self.did, to, messageType, body }
        // Mail is offered to every inbox but the sender's own, and each inbox decides whether it
        // is concerned.
        for (const [device, receive] of inboxes) if (device !== own) begin(receive(mail))
        return 1
      },
    })
    inboxes.set(own, async (mail) => {
      // Mail counts for the receiver's account and also for the sender's: when Alice's phone
      // writes to Bob, her second device takes it as well. An offline device drops the mail, and
      // nothing keeps it for later.
      const isHere = isOnline && [mail.to, mail.from].map(didKey).includes(didKey(self.did))
      if (isHere) await receiveKeyMail(self.did, keys, mail)
    })
    // Vitest allows this hook only while a test runs, so devices can't be started outside one. It
    // also runs for a device that was already ended, so both calls must bear being repeated.
    onTestFinished(async () => {
      traffic.forgetTraffic()
      await stop()
    })

    return {
      ...all,
      ...keys,
      ...traffic,
      account,
      kvTexts: files.preferences,
      did: self.did,
      self,
      state,
      ports,

      /** Without a connection nothing comes live, and no key either. */
      goOffline(): void {
        isOnline = false
        all.releaseGroupSubscriptions()
      },
      async comeBack(): Promise<void> {
        // The flag goes up first because the device asks for it. Subscribing before pulling leaves
        // no gap: what is sent during the pull is heard live, and what came earlier is fetched.
        isOnline = true
        traffic.refreshGroupSubs()
        await traffic.pullGroups()
      },

      // Call it on the device, since it needs this. Going offline and leaving the inboxes first
      // stops new input; the writes are then flushed before the stop, so that a next run on the
      // same disk finds them.
      async end(): Promise<void> {
        this.goOffline()
        inboxes.delete(own)
        traffic.forgetTraffic()
        await storage.flushWrites()
        await stop()
      },

      /** By their texts; own ones after a `>`. */
      texts: (groupId: string): string[] =>
        (state.snapshot().find((chat) => chat.groupId === groupId)?.messages ?? []).map(
          ({ fromMe, text }) => (fromMe ? `> ${text}` : text),
        ),
    }
  }
  type Device = Awaited<ReturnType<typeof start>>

  return {
    net,
    clock,
    start,
    publish,
    quiet,

    /** The owner has made a normal group with these people, and each of them has its key. */
    async makeGroup(owner: Device, ...members: Device[]): Promise<string> {
      const groupId = crypto.randomUUID().replaceAll('-', '')
      const dids = members.map(({ did }) => did)
      // The owner is named apart from the initial members, who are only the others.
      const group = { groupId, ownerDid: owner.did, name: 'walks', memberCap: 500 }
      await owner.createGroup({ ...group, initialMemberDids: dids })
      const key = crypto.getRandomValues(new Uint8Array(32))
      // Everybody is handed the same key for epoch 0 directly, so no key mail has to arrive before
      // the group can be used.
      for (const device of [owner, ...members]) {
        await device.putGroupKey(device.did, groupId, 0, key)
        device.upsertMyGroup({ groupId, role: device === owner ? 'owner' : 'member', joinedAt: 0 })
        const roster = await device.listMembers(groupId)
        // Member references are brought into the normal form of a DID before they are kept,
        // whatever form the roster gave them.
        device.setGroupMembers(
          groupId,
          roster.map((row) => ({ ...row, memberRef: normalizeDid(row.memberRef) })),
        )
      }
      return groupId
    },

    /** The same for a privacy group, which its members join by the owner's word. */
    async makePrivacyGroup(owner: Device, ...members: Device[]): Promise<string> {
      const groupId = crypto.randomUUID().replaceAll('-', '')
      const ownerGk = genGk()
      const ownerAnon = bytesToHex(ownerGk.sign.publicKey)
      await owner.createPrivacyGroup({ groupId, ownerGk, name: 'quiet', memberCap: 500 })
      // Only the owner gets the key of epoch 1 here; the members have to receive it by mail from
      // the distribution below.
      await owner.putGroupKey(owner.did, groupId, 1, crypto.getRandomValues(new Uint8Array(32)))
      // The 1 and 0 signed here must equal the ver and expiry given at registration, or the
      // signature would cover something else. No member is named in it, so one signature serves
      // them all.
      const signed = privacyCanon.invite(groupId, 1, 0)
      const ownerSig = bytesToB64(anonSignCanonical(ownerGk.sign.secretKey, signed))
      for (const device of [owner, ...members]) {
        const gk = device === owner ? ownerGk : genGk()
        // The owner's keys went in with createPrivacyGroup, so only the others register.
        if (gk !== ownerGk)
          await device.registerAnonMember(groupId, gk, { ver: 1, expiry: 0, ownerSig })
        await device.putGk(device.did, groupId, gk)
        await device.putGroupOwnerAnon(device.did, groupId, ownerAnon)
        device.addGroupConversation(groupId, 'quiet', 'privacy')
        device.upsertMyGroup({ groupId, role: device === owner ? 'owner' : 'member', joinedAt: 0 })
      }
      // Distribution waits until each member is registered and holds its own keys. The mail is
      // only begun by it, so quiet() has to follow before anybody pulls.
      await owner.distributePrivacyGroupKey(groupId)
      await quiet()
      // Whoever gets a key looks at once for what they can read with it.
      await Promise.all(members.map((device) => device.pullGroup(groupId)))
      return groupId
    },
  }
}
