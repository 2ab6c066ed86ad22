/*
 * Finds the invite by which people can join a group now, and issues the next version on request.
 * Loading first waits for pending changes of the expiry, then takes one of three ways: the owner
 * of a privacy group, the owner of a normal group, or a member. Both owner ways put the state they
 * read into the shared invite state, while the member way only returns it. Cancellation is checked
 * between the awaited steps, but no longer once a privacy invite is being rotated.
 */
import type {
  GroupGateway,
  InviteExpiryState,
  PrivacyGroupGateway,
  ServerClock,
} from '../../../../gateways/index.ts'
import { bytesToHex, canonicalDid } from '../../../../lib/index.ts'
import type { PrivacyGroupIdentity } from '../../membership.ts'
import type { InviteWriteTicket, PrivacyGk, PrivacyInviteLinks } from '../../records/index.ts'
import {
  checkInviteAccount,
  endOfInviteLink,
  type GroupInviteExpiry,
  type InviteSession,
} from './invite-expiry.ts'
import { checkNotCancelled, inviteFailure } from './invite-failure.ts'
import { effectiveInviteExpiry, type GroupInviteState } from './invite-state.ts'

export interface InviteLoadRequest {
  readonly groupId: string
  readonly selfDid: string
  readonly privacy: boolean
  /** Of the group. It stands in the links of privacy groups. */
  readonly name: string
}

export interface GroupInviteInfo {
  readonly ver: number
  readonly isOwner: boolean
  /** Nobody can join by it, so it is not offered. */
  readonly invalid: boolean
  /** Milliseconds, or 0 for no end. Missing where it is not known. */
  readonly expiry?: number
  /** Empty where there is none, or where only another device has it. */
  readonly link: string
}

export interface InviteLoaderPorts
  extends InviteSession,
    Pick<GroupGateway, 'getGroup' | 'getInviteExpiry' | 'getInviteToken'>,
    Pick<PrivacyGroupGateway, 'getPrivacyGroup' | 'getPrivacyInviteExpiry' | 'rotatePrivacyInvite'>,
    Pick<PrivacyGk, 'getGk'>,
    Pick<
      PrivacyInviteLinks,
      'capturePrivacyInviteLinkWrite' | 'readPrivacyInviteLink' | 'savePrivacyInviteLink'
    >,
    Pick<GroupInviteState, 'setGroupInviteExpiry'>,
    Pick<GroupInviteExpiry, 'waitForGroupInviteExpiry'>,
    Pick<ServerClock, 'serverTimeNow'> {
  ensureInvite(groupId: string, selfDid: string, signal?: AbortSignal): Promise<number>
  regenerateInvite(
    groupId: string,
    expectedVer: number,
    selfDid: string,
    signal?: AbortSignal,
  ): Promise<number>
  buildPrivacyInviteLink(
    gk: PrivacyGroupIdentity,
    groupId: string,
    name: string,
    ver?: number,
    expiryMs?: number,
  ): string
}

/**
 * Holds nothing but the id and the version, so any device can build it without a saved copy.
 */
const normalLink = (groupId: string, ver: number): string => `quorl://group/${groupId}#${ver}`

/**
 * The expiry is left out on purpose of its type: missing means unknown, whereas 0 would say that
 * the invite has no end.
 */
const noInvite = (ver: number, isOwner: boolean): GroupInviteInfo => ({
  ver,
  isOwner,
  invalid: true,
  link: '',
})

/** The invite that leads into a group now, and the next one. */
export function createGroupInviteLoader(ports: InviteLoaderPorts) {
  // An unknown end and an end of 0 both count as not ended. An end equal to the present server
  // time has already passed.
  const hasEnded = (expiry = 0): boolean => expiry > 0 && expiry <= ports.serverTimeNow()

  // Gate for loading and renewing alike: whoever gets a result holds the owner's key of a group
  // that still exists.
  async function ownPrivacyGroup({ groupId, selfDid }: InviteLoadRequest, signal?: AbortSignal) {
    const [group, gk] = await Promise.all([
      ports.getPrivacyGroup(groupId),
      ports.getGk(selfDid, groupId),
    ])
    checkNotCancelled(signal)
    if (!group || group.dissolved) throw inviteFailure('ERR_NOT_FOUND')
    if (!gk) throw inviteFailure('MISSING_PRIVACY_KEY')
    const owner = bytesToHex(gk.sign.publicKey)
    // The record names its owner by the hex form of a signing key, so ownership is proven by the
    // local key and not by the DID. An ordinary member's key stops here.
    if (group.ownerAnon !== owner) throw inviteFailure('ERR_NOT_OWNER')
    return { inviteVer: group.inviteVer, gk, owner }
  }

  /** The link of that version, made again where another device of the owner has issued it. */
  async function privacyLink(
    { groupId, selfDid, name }: InviteLoadRequest,
    { ver, originalExpiry: proven }: InviteExpiryState,
    { gk, owner }: { gk: PrivacyGroupIdentity; owner: string },
    isWanted: InviteWriteTicket,
    signal?: AbortSignal,
  ): Promise<string> {
    // The owner key is part of the lookup, along with account, group and version.
    const saved = await ports.readPrivacyInviteLink(selfDid, groupId, ver, owner)
    checkNotCancelled(signal)
    if (saved) {
      // With no proven end there is nothing to compare, and the saved link is taken as it is.
      // Otherwise both ends must match exactly, or the load fails instead of offering a doubtful
      // link.
      if (proven === undefined || endOfInviteLink(saved) === proven) return saved
      throw inviteFailure('local invitation disagrees with issuance proof')
    }
    // Without the end that was set at issuance the same link cannot be built again, so the caller
    // gets an empty one.
    if (proven === undefined) return ''
    await checkInviteAccount(ports, selfDid)
    checkNotCancelled(signal)
    // Built with the original end, not with a later changed one. That keeps it equal in its end to
    // the link issued first, and the comparison above holds on the next load.
    const link = ports.buildPrivacyInviteLink(gk, groupId, name, ver, proven)
    await ports.savePrivacyInviteLink(selfDid, groupId, ver, owner, link, isWanted)
    checkNotCancelled(signal)
    return link
  }

  async function loadPrivacy(
    request: InviteLoadRequest,
    signal?: AbortSignal,
  ): Promise<GroupInviteInfo> {
    const { groupId, selfDid } = request
    // Taken before the first await, so the ticket is older than everything read below and than the
    // link that may be saved with it.
    const isWanted = ports.capturePrivacyInviteLinkWrite(selfDid, groupId)
    const own = await ownPrivacyGroup(request, signal)
    if (own.inviteVer <= 0) return noInvite(own.inviteVer, true)

    const read = await ports.getPrivacyInviteExpiry(groupId, own.gk)
    checkNotCancelled(signal)
    // An expiry older than the group record belongs to a replaced invite. A newer one is accepted,
    // and its version is used from here on.
    if (read.ver < own.inviteVer) throw inviteFailure('ERR_INVITE_VERSION_CHANGED')
    const link = await privacyLink(request, read, own, isWanted, signal)
    // Where the store gives no original end, the link's own end fills in. If found is false,
    // effectiveInviteExpiry then falls back to that value, for example 0 for no end.
    const state = { ...read, originalExpiry: read.originalExpiry ?? endOfInviteLink(link) }
    ports.setGroupInviteExpiry(selfDid, groupId, state)
    const expiry = effectiveInviteExpiry(state)
    return { ver: read.ver, isOwner: true, invalid: hasEnded(expiry), expiry, link }
  }

  async function normalGroup({ groupId }: InviteLoadRequest, signal?: AbortSignal) {
    const group = await ports.getGroup(groupId, { foreground: true })
    checkNotCancelled(signal)
    if (!group || group.dissolved) throw inviteFailure('ERR_NOT_FOUND')
    return group
  }

  async function loadAsOwner(
    { groupId, selfDid }: InviteLoadRequest,
    signal?: AbortSignal,
  ): Promise<GroupInviteInfo> {
    const state = await ports.getInviteExpiry(groupId, selfDid)
    checkNotCancelled(signal)
    ports.setGroupInviteExpiry(selfDid, groupId, state)
    const { ver, found, expiry } = state
    // A normal group has no link to take an end from, so a state that was not found means that
    // there is no invite to offer.
    if (!found) return noInvite(ver, true)
    const link = normalLink(groupId, ver)
    return { ver, isOwner: true, invalid: hasEnded(expiry), expiry, link }
  }

  async function loadAsMember(
    request: InviteLoadRequest,
    known: number,
    signal?: AbortSignal,
  ): Promise<GroupInviteInfo> {
    const { groupId } = request
    const tokenOf = async (ver: number) => {
      const token = await ports.getInviteToken(groupId, ver)
      checkNotCancelled(signal)
      // The answer may be about another version than the one asked for. Its valid flag and its
      // expiry count only if the versions agree.
      return { ...token, isCurrent: token.ver === ver, isGood: token.valid && token.ver === ver }
    }
    let ver = known
    let token = await tokenOf(ver)
    // The group is read again only if the known version fails. Suppose 1 was known and the group
    // now says 2: the token of 2 is fetched and shown. If the group still says 1, the first answer
    // stands and the invite is shown as invalid.
    if (!token.isGood) {
      const { inviteVer } = await normalGroup(request, signal)
      if (inviteVer === 0) return noInvite(0, false)
      if (inviteVer !== ver) {
        // The owner has issued another one meanwhile.
        ver = inviteVer
        token = await tokenOf(ver)
      }
    }
    // A token of another version says nothing about this one, so the expiry stays unknown. A
    // matching token without an expiry means no end.
    return {
      ver,
      isOwner: false,
      invalid: !token.isGood,
      expiry: token.isCurrent ? (token.expiry ?? 0) : undefined,
      link: normalLink(groupId, ver),
    }
  }

  return {
    /** Waits for changes that are on their way. The first invite of a normal group is made here. */
    async loadGroupInvite(
      request: InviteLoadRequest,
      signal?: AbortSignal,
    ): Promise<GroupInviteInfo> {
      const { groupId, selfDid, privacy } = request
      checkNotCancelled(signal)
      // Has to come before the reads, or the result could still show the end from before a change
      // that is being saved.
      await ports.waitForGroupInviteExpiry(selfDid, groupId)
      checkNotCancelled(signal)
      if (privacy) return await loadPrivacy(request, signal)

      const group = await normalGroup(request, signal)
      // An empty owner is ruled out first, so that it can never match an empty account. Both ids
      // are compared in canonical form.
      const isOwner =
        group.ownerDid !== '' && canonicalDid(group.ownerDid) === canonicalDid(selfDid)
      let ver = group.inviteVer
      // Only the owner may cause the first invite. A member of a group at version 0 is told that
      // there is none.
      if (ver === 0 && isOwner) {
        ver = await ports.ensureInvite(groupId, selfDid, signal)
        checkNotCancelled(signal)
      }
      if (ver === 0) return noInvite(0, isOwner)
      // The owner's way reads the version together with the expiry, so the one found here is
      // passed to members only.
      return await (isOwner ? loadAsOwner(request, signal) : loadAsMember(request, ver, signal))
    },

    /** Ends all links into the group. Fails unless the caller knows the present version. */
    async regenerateGroupInvite(
      request: InviteLoadRequest,
      expectedVer: number,
      signal?: AbortSignal,
    ): Promise<void> {
      const { groupId, selfDid, privacy, name } = request
      checkNotCancelled(signal)
      if (!privacy) {
        await ports.regenerateInvite(groupId, expectedVer, selfDid, signal)
        return
      }
      const isWanted = ports.capturePrivacyInviteLinkWrite(selfDid, groupId)
      const { inviteVer, gk, owner } = await ownPrivacyGroup(request, signal)
      // Compared before anything is changed. The expected version also goes along with the
      // rotation, as the group may change between this read and that call.
      if (inviteVer !== expectedVer) throw inviteFailure('ERR_INVITE_VERSION_CHANGED')
      await checkInviteAccount(ports, selfDid)
      checkNotCancelled(signal)
      // From here on the old links are dead, so it is seen through.
      const { newVer: ver } = await ports.rotatePrivacyInvite(groupId, expectedVer, gk)
      // A new invite starts without an end, whatever end the previous one had.
      const link = ports.buildPrivacyInviteLink(gk, groupId, name, ver, 0)
      await ports.savePrivacyInviteLink(selfDid, groupId, ver, owner, link, isWanted)
      // No change of the end exists yet, so found is false and the shown end comes from
      // originalExpiry, here 0. Revision '0' lets any later change of this version replace the
      // entry.
      const issued = { ver, found: false, expiry: 0, revision: '0', originalExpiry: 0 }
      ports.setGroupInviteExpiry(selfDid, groupId, issued)
    },
  }
}
