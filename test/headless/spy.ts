import { openGroupText } from '@quorl/app-core/crypto'
import { b64ToBytes, groupAddr, hexToBytes } from '@quorl/app-core/lib'
import { decodeGroupBundle, decodePrivacyGroupMessage } from '@quorl/app-core/lib/proto'
import type { ServiceNetwork } from '@quorl/dev-network'
import { adoptByProof } from '../../packages/app-core/src/domains/group/key-chain.ts'
import { openAnnouncement } from '../../packages/app-core/src/domains/group/services/announcements/envelope.ts'
import { groupsOf, type Kind, type Member } from './groups.ts'

/**
 * Somebody who keeps the keys that a member has now, whatever becomes of that member, and reads all that
 * the store has of the group.
 */
export async function spyWithKeysOf(net: ServiceNetwork, { desk, groupId }: Member, kind: Kind) {
  const held = await groupsOf(desk).services.keys.readGroupKeys(desk.data().accountDid, groupId)
  const address = Buffer.from(groupAddr(hexToBytes(groupId))).toString('hex')
  const decode = kind === 'group' ? decodeGroupBundle : decodePrivacyGroupMessage

  /** Undefined for what is no text, or sealed with a key that leads nowhere from here. */
  function read(content: Uint8Array): string | undefined {
    let text: string | undefined
    try {
      const { keyEpoch, nonce, ciphertext } = decode(content)
      const opens = (key: Uint8Array): boolean => {
        try {
          text = Buffer.from(openGroupText(key, nonce, ciphertext, groupId, keyEpoch)).toString()
          return true
        } catch {
          return false
        }
      }
      if (!held.some(({ key }) => opens(key))) {
        adoptByProof(held, keyEpoch, kind === 'group' ? 'normal' : kind, groupId, opens)
      }
    } catch {
      // That of a key update is another one.
    }
    return text
  }

  return {
    announcement(): string | undefined {
      const { groups, privacyGroups } = net.state
      const record = (kind === 'group' ? groups : privacyGroups).get(groupId)
      const sealed = b64ToBytes(String(record?.about.announcementEnc ?? ''))
      const keyOf = (epoch: number) => held.find((each) => each.epoch === epoch)?.key
      return openAnnouncement(sealed, groupId, keyOf, () => undefined)?.text
    },

    texts: () =>
      (net.state.logs.get(address)?.rows ?? []).map(({ json }) =>
        read(Buffer.from(String(json.messageContent), 'base64')),
      ),
  }
}
