/*
 * Creates, reads, changes and dissolves normal groups at the store that keeps each of them. The
 * writes start with `groupStore`, which needs a session and yields the store's address, the id in
 * base64 and a `prove` function whose fields are spread into the body. The two reads need only the
 * address and send no proof. Replies are turned into plain records here, and nothing is kept
 * between calls.
 */
import { asHex, asNumber, asRecord, hexToB64 } from '../../lib/index.ts'
import { didFromB64, didToB64, type StorePorts } from '../store/index.ts'
import { GROUP_TYPE_WIRE, groupCanon } from './canonical.ts'
import { groupBase, groupStore } from './group-store.ts'
import {
  aboutFromWire,
  type GroupAbout,
  type GroupAboutUpdate,
  isDissolved,
  sealedAboutToWire,
} from './wire.ts'

/** A normal group. The record of a privacy group names no owner. */
export interface GroupRecord extends GroupAbout {
  /**
   * Hex, from the reply, or the id that was asked for if the reply has none.
   */
  readonly groupId: string
  readonly ownerDid: string
  readonly memberCap: number
  readonly confirmJoin?: true
  readonly dissolved?: true
}

export interface NewGroup {
  readonly groupId: string
  readonly ownerDid: string
  readonly name: string
  readonly memberCap: number
  readonly confirmJoin?: boolean
  readonly avatarUrl?: string
  readonly initialMemberDids: readonly string[]
}

export function createGroupRecords(store: StorePorts) {
  const at = groupStore(store)

  return {
    async createGroup(group: NewGroup): Promise<{ groupId: string; groupAddr: string }> {
      const { groupId, ownerDid, name, memberCap, confirmJoin, avatarUrl } = group
      const { base, wireId, prove } = await at(groupId)
      const reply = await store.postStore('group.create', base, '/v1/groups/create', {
        group: {
          groupId: wireId,
          type: GROUP_TYPE_WIRE.normal,
          ownerDid: didToB64(ownerDid),
          name,
          memberCap,
          confirmJoin: confirmJoin || undefined,
          avatarUrl: avatarUrl || undefined,
        },
        initialMembers: group.initialMemberDids.map(didToB64),
        ...prove((now) => groupCanon.create(groupId, ownerDid, now)),
      })
      // An id in the reply wins over the requested one. `groupAddr` has no such fallback.
      return { groupId: asHex(reply.groupId) || groupId, groupAddr: asHex(reply.groupAddr) }
    },

    /** Null where the store knows no such group. Whoever lets a user wait reads in the foreground. */
    async getGroup(
      groupId: string,
      { foreground = false }: { foreground?: boolean } = {},
    ): Promise<GroupRecord | null> {
      const base = await groupBase(store, groupId)
      // Kept as a function so that the same request can run at once or be handed to the background
      // lane.
      const read = () =>
        store.postStore('group.get', base, '/v1/groups/get', { groupId: hexToB64(groupId) })
      const reply = await (foreground ? read() : store.inBackgroundLane(base, read))
      // A reply of `{ found: true }` without a group gives null as well.
      if (reply.found !== true || !reply.group) return null
      const group = asRecord(reply.group)
      // The spread comes first, so the fields named after it win. Both flags are true or
      // undefined, never false.
      return {
        ...aboutFromWire(group),
        groupId: asHex(group.groupId) || groupId,
        ownerDid: didFromB64(group.ownerDid),
        memberCap: asNumber(group.memberCap),
        confirmJoin: group.confirmJoin === true || undefined,
        dissolved: isDissolved(group.status) || undefined,
      }
    },

    // Unlike at creation, a false `confirmJoin` is sent as false: the same value goes into the
    // body and into the signed bytes.
    async updateGroup(
      about: GroupAboutUpdate & { readonly confirmJoin: boolean },
    ): Promise<{ ok: true }> {
      const { groupId, name, avatarUrl, confirmJoin } = about
      const { base, wireId, prove } = await at(groupId)
      await store.postStore('group.update', base, '/v1/groups/update', {
        groupId: wireId,
        name,
        avatarUrl,
        confirmJoin,
        ...sealedAboutToWire(about),
        ...prove((now) => groupCanon.update(groupId, confirmJoin, now)),
      })
      return { ok: true }
    },

    // Answers with an object even when there is no group, so callers must look at `exists` and not
    // test for null.
    async checkGroupExists(
      groupId: string,
    ): Promise<{ exists: boolean; keyEpoch: number; dissolved: boolean }> {
      const base = await groupBase(store, groupId)
      const body = { groupId: hexToB64(groupId) }
      const reply = await store.postStore('group.exists', base, '/v1/groups/check', body)
      return {
        exists: reply.exists === true,
        keyEpoch: asNumber(reply.keyEpoch),
        dissolved: isDissolved(reply.status),
      }
    },

    // Ok means that the request did not reject. The reply itself is not read.
    async dissolveGroup(groupId: string): Promise<{ ok: true }> {
      const { base, wireId, prove } = await at(groupId)
      await store.postStore('group.dissolve', base, '/v1/groups/dissolve', {
        groupId: wireId,
        ...prove((now) => groupCanon.dissolve(groupId, now)),
      })
      return { ok: true }
    },
  }
}
