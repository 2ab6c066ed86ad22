/*
 * Creates, reads, changes and dissolves the record of a privacy group. Each call finds the base
 * address for the group id and posts to it; the writes add a proof made with the owner's group
 * key, while the read sends nothing but the id. No call keeps anything between calls, so a changed
 * record has to be read again.
 */
import type { GroupIdentity } from '@quorl/crypto-app-sdk'
import { asHex, asRecord, bytesToB64, hexToB64 } from '../../lib/index.ts'
import type { StorePorts } from '../store/index.ts'
import { anonymously } from './anonymous.ts'
import { privacyCanon } from './canonical.ts'
import { groupBase } from './group-store.ts'
import {
  aboutFromWire,
  type GroupAbout,
  type GroupAboutUpdate,
  isDissolved,
  sealedAboutToWire,
} from './wire.ts'

/** A privacy group. Nobody knows whose it is: the owner is a key. */
export interface PrivacyGroupRecord extends GroupAbout {
  /** The owner's signing key in hex. */
  readonly ownerAnon?: string
  /**
   * A dissolved group can still be read; this flag is what tells it apart.
   */
  readonly dissolved: boolean
}

export interface NewPrivacyGroup {
  readonly groupId: string
  readonly ownerGk: GroupIdentity
  readonly name: string
  readonly memberCap: number
  readonly avatarUrl?: string
}

/** The first invite of every group. */
const FIRST_INVITE = { ver: 1, originalExpiry: 0 }

export function createPrivacyRecords(store: StorePorts) {
  const { asOwner } = anonymously(store)

  return {
    async createPrivacyGroup(
      group: NewPrivacyGroup,
    ): Promise<{ groupId: string; groupAddr: string }> {
      const { groupId, ownerGk, name, memberCap, avatarUrl } = group
      // Both values go into the body and into the signed text, so they are taken from one place:
      // version 1 and expiry 0 in each.
      const { ver, originalExpiry } = FIRST_INVITE
      // Taken from the pair that signs below, so the published owner and the signer cannot differ.
      const ownerAnon = ownerGk.sign.publicKey
      const base = await groupBase(store, groupId)
      const reply = await store.postStore(
        'privacyGroup.create',
        base,
        '/v1/privacy-groups/create',
        {
          group: {
            groupId: hexToB64(groupId),
            ownerAnon: bytesToB64(ownerAnon),
            name,
            memberCap,
            inviteVer: ver,
            avatarUrl: avatarUrl || undefined,
          },
          originalExpiry: String(originalExpiry),
          ...asOwner(ownerGk, (now) =>
            privacyCanon.create(groupId, ownerAnon, ver, originalExpiry, now),
          ),
        },
      )
      // If the reply names no id, the caller's own is returned. The address has no such
      // substitute.
      return { groupId: asHex(reply.groupId) || groupId, groupAddr: asHex(reply.groupAddr) }
    },

    /** Null where the store knows no such group. */
    async getPrivacyGroup(groupId: string): Promise<PrivacyGroupRecord | null> {
      const base = await groupBase(store, groupId)
      const body = { groupId: hexToB64(groupId) }
      const reply = await store.postStore('privacyGroup.get', base, '/v1/privacy-groups/get', body)
      // Null needs an actual reply; a call that fails rejects instead.
      if (reply.found !== true || !reply.group) return null
      const group = asRecord(reply.group)
      return {
        ...aboutFromWire(group),
        ownerAnon: asHex(group.ownerAnon) || undefined,
        dissolved: isDissolved(group.status),
      }
    },

    async updatePrivacyGroup(
      about: GroupAboutUpdate & { readonly name: string },
      ownerGk: GroupIdentity,
    ): Promise<{ ok: true }> {
      // A missing avatar is sent as empty text, whereas creation leaves it out. The sealed texts
      // go the other way: `sealedAboutToWire` turns empty ones, and a version of 0, into
      // undefined.
      const { groupId, name, avatarUrl = '' } = about
      const base = await groupBase(store, groupId)
      await store.postStore('privacyGroup.update', base, '/v1/privacy-groups/update', {
        groupId: hexToB64(groupId),
        name,
        avatarUrl,
        ...sealedAboutToWire(about),
        ...asOwner(ownerGk, (now) => privacyCanon.update(groupId, now)),
      })
      // The reply is not read: getting here means that the post did not reject.
      return { ok: true }
    },

    async dissolvePrivacyGroup(groupId: string, ownerGk: GroupIdentity): Promise<void> {
      const base = await groupBase(store, groupId)
      await store.postStore('privacyGroup.dissolve', base, '/v1/privacy-groups/dissolve', {
        groupId: hexToB64(groupId),
        ...asOwner(ownerGk, (now) => privacyCanon.dissolve(groupId, now)),
      })
    },
  }
}
