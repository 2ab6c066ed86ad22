import { openGroupText } from '../../../../crypto/index.ts'
import type { GroupGateway } from '../../../../gateways/index.ts'
import { AppCoreError, bytesToHex, didKey, messageOf } from '../../../../lib/index.ts'
import {
  decodeGroupBundle,
  encodeGroupBundle,
  type GroupBundle,
} from '../../../../lib/proto/index.ts'
import { adoptByProof, isOfEarlierStay } from '../../key-chain.ts'
import type { GroupKey } from '../../membership.ts'
import type { GroupKeyring, GroupsStore } from '../../records/index.ts'
import {
  buildGroupBundle,
  type GroupSealing,
  openGroupBundleRaw,
  verifyGroupBundleSig,
} from '../../traffic/index.ts'

export interface GroupSealingPorts
  extends Pick<
      GroupKeyring,
      'currentGroupKey' | 'heldGroupKeys' | 'lentGroupKeys' | 'putGroupKeys'
    >,
    Pick<GroupsStore, 'getGroupMembers'> {
  readonly gateway: Pick<GroupGateway, 'getGroup' | 'checkGroupMember'>
}

const opens =
  ({ nonce, ciphertext, groupId, keyEpoch }: GroupBundle) =>
  (key: Uint8Array): boolean => {
    try {
      openGroupText(key, nonce, ciphertext, bytesToHex(groupId), keyEpoch)
      return true
    } catch {
      return false
    }
  }

/** Seals and opens normal groups' messages with the keys that are here, and with what follows. */
export function createGroupSealing(ports: GroupSealingPorts): GroupSealing {
  /** Not for an epoch that the group has not reached, nor where the author was removed. */
  async function mayBring(senderHex: string, groupId: string, keyEpoch: number): Promise<boolean> {
    const owner = ports.getGroupMembers(groupId).find(({ role }) => role === 'owner')
    if (owner && didKey(owner.memberRef) === senderHex) return true
    const [group, { isMember, status }] = await Promise.all([
      ports.gateway.getGroup(groupId),
      ports.gateway.checkGroupMember(groupId, `did:vq:${senderHex}`),
    ])
    return group !== null && keyEpoch <= group.keyEpoch && (isMember || status === 'left')
  }

  /** Once the author is proven, their message proves a key that was derived for it. */
  async function deriveKey(
    selfDid: string,
    senderHex: string,
    groupId: string,
    held: readonly GroupKey[],
    bundle: GroupBundle,
  ): Promise<Uint8Array | undefined> {
    const { keyEpoch } = bundle
    const chain = adoptByProof(held, keyEpoch, 'normal', groupId, opens(bundle))
    // Without an answer, the message waits for its key like any other.
    if (!chain || !(await mayBring(senderHex, groupId, keyEpoch).catch(() => false))) return
    try {
      await ports.putGroupKeys(selfDid, groupId, chain)
    } catch (error) {
      console.warn('[group] 推算出的群钥未能保存:', messageOf(error))
    }
    return chain.at(-1)?.key
  }

  return {
    async sealGroupOutgoing(sender, groupId, seq, plaintext) {
      const current = await ports.currentGroupKey(sender.did, groupId)
      const roster = ports.getGroupMembers(groupId)
      if (!current || isOfEarlierStay(current.keyEpoch, sender.did, roster)) {
        const detail = `[group] ${groupId} 无群钥,无法发送(需先建群/入群收钥)`
        throw new AppCoreError('ERR_GROUP_KEY_MISSING', detail)
      }
      const { keyEpoch, key } = current
      const bundle = buildGroupBundle(sender, groupId, keyEpoch, seq, key, plaintext)
      return { keyEpoch, content: encodeGroupBundle(bundle) }
    },

    async openGroupIncoming(selfDid, groupId, content, senderHex, deviceHex, seq, accountIk) {
      const bundle = decodeGroupBundle(content)
      const { keyEpoch } = bundle
      const origin = { senderHex, deviceHex, seq }
      const held = await ports.heldGroupKeys(selfDid, groupId)
      let key = held.find(({ epoch }) => epoch === keyEpoch)?.key
      if (!key) {
        if (!verifyGroupBundleSig(bundle, origin, accountIk)) throw new Error('群消息鉴权无效')
        key =
          (await deriveKey(selfDid, senderHex, groupId, held, bundle)) ??
          (await ports.lentGroupKeys(selfDid, groupId, keyEpoch)).find(opens(bundle))
      }
      if (!key) return { status: 'held', keyEpoch }
      const raw = openGroupBundleRaw(bundle, key, origin, accountIk)
      return { status: 'ok', text: new TextDecoder().decode(raw), raw }
    },
  }
}
