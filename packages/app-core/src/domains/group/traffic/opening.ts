import { type GroupKeyRing, selectGroupKey } from '../../../crypto/index.ts'
import { bytesToHex, didKey, messageOf } from '../../../lib/index.ts'
import type { Message } from '../../../lib/proto/index.ts'
import type { DeviceSession } from '../../identity/device/index.ts'
import { adoptByProof, firstReadableEpoch, heldMessageDisposition } from '../key-chain.ts'
import type { GroupKind } from '../membership.ts'
import type { ParsedGroupMessage } from './normal-transport.ts'
import type { GroupTrafficPorts } from './ports.ts'
import type { AdoptKey, ParsedPrivacyGroupMessage } from './privacy-transport.ts'
import type { Round } from './round.ts'
import { createSenderKeys } from './sender-keys.ts'

/** A group, and the account's signing key there in hex: empty in a normal group. */
interface Place {
  readonly groupId: string
  readonly kind: GroupKind
  readonly signHex: string
}

export type GroupOpening = ReturnType<typeof createGroupOpening>

/** Opens groups' messages, and looks after the keys that are missing for it. */
export function createGroupOpening(ports: GroupTrafficPorts) {
  const { engine, privacyGateway, groups, keyring, groupState, timeline, wire, keys } = ports
  const senderKeys = createSenderKeys(engine)

  /** Answers that come after the account has left and joined again write nothing for its new self. */
  async function privacyIdentityMatches(
    self: DeviceSession,
    groupId: string,
    signPubHex: string,
  ): Promise<boolean> {
    const isCurrent = () => engine.sameAccount(self) && groups.getMyGroup(groupId) !== undefined
    if (!isCurrent()) return false
    const gk = await ports.gk.getGk(self.did, groupId)
    return isCurrent() && gk !== undefined && bytesToHex(gk.sign.publicKey) === signPubHex
  }

  const adopting =
    (self: DeviceSession, round: Round, selfSignPubHex: string): AdoptKey =>
    async (groupId, keyEpoch, opens, authorHex) => {
      const held = await keyring.heldGroupKeys(self.did, groupId)
      // An owner may have made a later one. Nobody gives them what they lack before it: the store need
      // not list them among the members.
      const earlier = held.filter(({ epoch }) => epoch < keyEpoch)
      const chain = adoptByProof(earlier, keyEpoch, 'privacy', groupId, opens)
      if (!chain) return (await keyring.lentGroupKeys(self.did, groupId, keyEpoch)).find(opens)
      // Without an answer, the message waits for its key like any other.
      if (!(await round.mayBringKey(authorHex, keyEpoch).catch(() => false))) return
      if (!(await privacyIdentityMatches(self, groupId, selfSignPubHex))) return
      await keyring.putGroupKeys(self.did, groupId, chain)
      if (earlier.length === held.length) await keys.markPrivacyKeyStep(groupId, keyEpoch)
      groups.setGroupRecovering(groupId, false)
      timeline.flushOutboxForGroup(groupId).catch((error) => {
        console.warn('[privacy] waiting texts not sent:', messageOf(error))
      })
      return chain.at(-1)?.key
    }

  function askForKey(groupId: string, keyEpoch: number): void {
    keys.recoverMissingGroupKey(groupId, keyEpoch).catch((error) => {
      const about = `group=${groupId.slice(0, 8)} epoch=${keyEpoch}`
      console.warn(`[relay-service] 补缺失代次群钥失败 ${about}`, messageOf(error))
    })
  }

  /** By the roster that was read last. */
  async function firstReadableSeen({ groupId, kind, signHex }: Place): Promise<number | undefined> {
    if (kind === 'normal') return groupState.groupFirstReadable(groupId)
    const self = engine.session()
    const gk = self && (await ports.gk.getGk(self.did, groupId))
    const own = (gk ? privacyGateway.cachedPrivacyRoster(groupId, gk) : []).find(
      ({ signPub, status }) => status === 'active' && signPub === signHex,
    )
    return own && firstReadableEpoch(own)
  }

  async function readRoster(groupId: string): Promise<void> {
    const self = engine.session()
    const gk = self && (await ports.gk.getGk(self.did, groupId))
    if (gk) await privacyGateway.getPrivacyRoster(groupId, gk)
  }
  /** A store need not list an owner: asking again for each message would bring nothing new. */
  const rosterReads = new WeakMap<Place, Promise<void>>()

  return {
    ...senderKeys,
    askForKey,
    firstReadableSeen,

    /** By a new roster, where the last one does not list the account. It is read once for each pull. */
    async firstReadableHere(place: Place): Promise<number | undefined> {
      const first = await firstReadableSeen(place)
      if (first !== undefined || place.kind === 'normal') return first
      const read =
        rosterReads.get(place) ??
        readRoster(place.groupId).catch((error) => {
          const what = 'roster read for the readable boundary failed:'
          console.warn(`[privacy] ${what}`, messageOf(error))
        })
      rosterReads.set(place, read)
      await read
      return firstReadableSeen(place)
    },

    privacyIdentityMatches,

    parseNormalIncoming: (
      self: DeviceSession,
      message: Message,
      ring?: GroupKeyRing,
    ): Promise<ParsedGroupMessage> =>
      wire.parseGroupMessage(message, didKey(self.did), senderKeys.resolveSenderKey, ring),

    /** `selfSignPubHex` is empty where the account has no identity in the group. */
    async parsePrivacyIncoming(
      round: Round,
      message: Message,
      selfSignPubHex: string,
      ring?: GroupKeyRing,
    ): Promise<ParsedPrivacyGroupMessage> {
      const self = engine.session()
      if (!self) return
      return wire.parsePrivacyGroupMessage(
        message,
        selfSignPubHex,
        (groupId, keyEpoch) =>
          (ring && selectGroupKey(ring, keyEpoch)) ??
          keyring.getGroupKey(self.did, groupId, keyEpoch),
        adopting(self, round, selfSignPubHex),
      )
    },

    /**
     * What becomes of a message whose key is missing: true where it waits for the key, which is asked
     * for. An epoch that the store does not know yet is made up, and so is a stranger's.
     */
    async noteHeldGroupMessage(
      round: Round,
      senderHex: string,
      keyEpoch: number,
      firstReadable: number | undefined,
    ): Promise<boolean> {
      const { groupId, kind } = round
      const self = engine.session()
      if (!self || heldMessageDisposition(keyEpoch, kind, firstReadable) === 'skip') return false
      if (keyEpoch > (await round.record()).keyEpoch) return false
      if ((await round.standing(senderHex)) === 'unknown') return false

      if (kind === 'normal') {
        askForKey(groupId, keyEpoch)
        return true
      }
      // With any key the account can write. Otherwise a member could silence all with one message, whose
      // key nobody has.
      if (!(await keyring.currentGroupKey(self.did, groupId)))
        groups.setGroupRecovering(groupId, true)
      keys.maybeSendPrivacyKeyReq(groupId)
      return true
    },
  }
}
