/*
 * Gives each form its reads and writes on one group's members: roster, contacts to add, join
 * requests, mutes, removals and exit. The outer call is made per account and holds what its forms
 * share; the `open` it returns makes the object for a single form. Reads check the account's place
 * in the group as it is known locally. Writes also have the store confirm it, and check again
 * after waiting. Forms end their subscription and call `close` to let go of what they watch.
 */
import { createGroupMuteRules } from '@quorl/app-core/domains/group/services'
import { canonicalDid, hasCode, hexToBytes, isValidDid } from '@quorl/app-core/lib'
import { builtinAvatarIdFor } from '@quorl/ui-shared/assets/avatars'
import type {
  GroupMembersCommand,
  GroupPickerContact,
  JoinRequestRow,
  RosterRow,
} from '../../../../bridge/groups/index.ts'
import { builtinAvatarUrl } from '../../../account/avatars/index.ts'
import { oncePerTurn } from '../../../account/data/index.ts'
import type { GroupMemberAccess } from '../../../account/groups/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import { followMembership } from './membership.ts'
import type { MembersAccount, MembersForm } from './ports.ts'

/** Its key is a canonical DID. */
export type MemberRow = RosterRow

export interface Roster {
  /** The owner comes first. */
  readonly rows: readonly MemberRow[]
  /**
   * Worked out from `muteAllUntil` at the time of reading, so it does not turn false by itself
   * when that time passes.
   */
  readonly muteAll: boolean
  /** By the server's clock. */
  readonly muteAllUntil: number
}

/** Its id names the applicant. */
export type Application = JoinRequestRow

/**
 * The time is part of the id, so someone who applies again gets a new one. "did:a" at 5 gives
 * '["did:a",5]', from which `applicantOf` takes "did:a".
 */
const applicationId = (did: string, appliedAt: number): string => JSON.stringify([did, appliedAt])
const applicantOf = (id: string): string => JSON.parse(id)[0]

export type MuteDuration = Extract<GroupMembersCommand, { action: 'mute-members' }>['duration']

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

/**
 * In milliseconds: "12h" is 12 * 60 * 60,000 = 43,200,000. As a duration 0 has no end, whereas as
 * an end time, in `setMute`, it lifts the mute.
 */
const DURATIONS: Readonly<Record<MuteDuration, number>> = {
  '15m': 15 * MINUTE,
  '1h': HOUR,
  '12h': 12 * HOUR,
  '1d': DAY,
  '7d': 7 * DAY,
  permanent: 0,
}

/**
 * What `read` gives for a privacy group, whose members are not listed.
 */
const NOBODY: Roster = { rows: [], muteAll: false, muteAllUntil: 0 }
/**
 * `author` refuses a label of any other shape.
 */
const PSEUDONYM = /^[a-z2-7]{5}$/

const fail = (code: `ERR_${string}`) => new DesktopSessionError(code)

/** The store counts members too, and may know of more. */
async function admitting<T>(write: () => Promise<T>): Promise<T> {
  try {
    return await write()
  } catch (error) {
    throw hasCode(error, 'ERR_MEMBER_CAP_EXCEEDED') ? fail('ERR_GROUP_FULL') : error
  }
}

export type GroupMembersData = ReturnType<ReturnType<typeof createGroupMembersData>>

/**
 * The members of an account's groups, for the forms that show and manage them. Every call looks anew
 * whether the account may do that, and each write asks the store first.
 */
export function createGroupMembersData(account: MembersAccount) {
  const { core, data, openInfo } = account
  const { groups: directory, accountDid, serverTimeNow } = data
  const { facts, services } = directory
  const { groups, info, normal, privacy, privacyGateway } = services
  // Canonical like the DIDs of the roster, so that the two can be compared as plain strings.
  const own = canonicalDid(accountDid)
  const mutes = createGroupMuteRules({ serverTimeNow })
  /** By group: the forms that show its join requests. */
  const requestViews = new Map<string, Set<() => void>>()

  const lookOf = (did: string) => ({
    name: data.display.peerName(did),
    avatarUrl:
      data.display.peerAvatarUrl(did) ?? builtinAvatarUrl(accountDid, builtinAvatarIdFor(did)),
  })

  /** Keeps the pictures and names of some people fresh, until it is told others. */
  function watchPeople() {
    // The joined list of the last call. The same people in the same order change nothing, while
    // another order starts a new watch.
    let watched = ''
    let release: (() => void) | undefined
    return (dids: readonly string[]): void => {
      const next = dids.join()
      if (next === watched) return
      watched = next
      release?.()
      release = undefined
      // An empty list only ends the last watch, which is how `close` uses it.
      if (dids.length === 0) return
      release = data.display.watchPeerAvatars(new Map(dids.map((did) => [did, undefined])))
      data.display.warmPeerCards(dids)
    }
  }

  function muteOf(until: number | undefined, now: number): MemberRow['mute'] {
    // A mute that has run out counts as none.
    if (until === undefined || !mutes.isMuteActive(until, now)) return
    return mutes.isPermanent(until, now) ? { permanent: true } : { until }
  }

  return function open(form: MembersForm) {
    const { conversationId, assertLive, fromSender } = form
    const membership = followMembership(account, form)
    const group = openInfo(conversationId, assertLive)
    const watchMembers = watchPeople()
    const watchApplicants = watchPeople()

    // Reads use the lenient form. The strict one is for the moment after a wait for the store,
    // just before something is written.
    function access(isStrict = false): GroupMemberAccess {
      membership()
      return group.memberAccess(!isStrict)
    }

    /** Gives the group's id. */
    function requireOwner(kind: 'normal' | 'any', isStrict = false): string {
      const found = access(isStrict)
      // With "normal" an owner is refused in a privacy group too.
      if (found.role !== 'owner' || (kind === 'normal' && found.kind !== 'group')) {
        throw fail('ERR_FORBIDDEN')
      }
      return membership().groupId
    }

    // The local check comes first and spares a request that could not succeed. The strict one at
    // the end is needed because the role may have changed while the store was asked.
    async function verifyOwner(kind: 'normal' | 'any' = 'normal'): Promise<string> {
      requireOwner(kind)
      await group.verifyMemberAccess()
      return requireOwner(kind, true)
    }

    function activeMembers() {
      const { groupId } = membership()
      const active = groups
        .getGroupMembers(groupId)
        .filter(({ status, memberRef }) => status === 'active' && isValidDid(memberRef))
        .map((member) => ({ ...member, did: canonicalDid(member.memberRef) }))
      // A roster without the account itself cannot be complete or current, so it is refused as a
      // whole. Callers rely on this, some of them only for the throw.
      if (active.some(({ did }) => did === own)) return active
      throw fail('ERR_GROUP_ROSTER')
    }

    /** Somebody whom the owner can mute or remove. */
    function requireMember(did: string) {
      const member = activeMembers().find((each) => each.did === did)
      // The owner is never a target, and neither is the account itself.
      if (member?.role === 'member' && did !== own) return member
      throw fail('ERR_INVALID_STATE')
    }

    async function requireAuthor(key: string): Promise<void> {
      const { groupId, kind } = membership()
      // A key is 64 lowercase hex digits. The word "self", which a sender may resolve to, fails
      // this test, and so does the account's own key.
      const isOther = /^[0-9a-f]{64}$/.test(key) && key !== facts.mySignPub(groupId)
      if (kind !== 'privacy' || !isOther) throw fail('ERR_INVALID_STATE')
      const { exists, status } = await privacyGateway.checkPrivacyMember(groupId, hexToBytes(key))
      // Ownership may have been lost while the gateway was asked.
      requireOwner('any', true)
      if (!exists || status !== 'active') throw fail('ERR_INVALID_STATE')
    }

    function read(): Roster {
      if (access().kind === 'privacy') return NOBODY
      // One time for the whole roster, so that all rows and the group's mute are judged at the
      // same moment.
      const now = serverTimeNow()
      const members = activeMembers()
      watchMembers(members.map(({ did }) => did))
      const rows = members.map(({ did, role, muteUntil }): MemberRow => {
        const mute = muteOf(muteUntil, now)
        return { key: did, role, self: did === own, ...lookOf(did), ...(mute && { mute }) }
      })
      const muteAllUntil = groups.getMuteAllUntil(membership().groupId)
      return {
        rows: [
          ...rows.filter(({ role }) => role === 'owner'),
          ...rows.filter(({ role }) => role !== 'owner'),
        ],
        muteAll: mutes.isMuteActive(muteAllUntil, now),
        muteAllUntil,
      }
    }

    // Members stay in the list but cannot be selected. Ownership is checked again after the wait,
    // and membership is read only then, so that it is as fresh as possible.
    async function contacts(): Promise<readonly GroupPickerContact[]> {
      requireOwner('normal')
      const all = await account.contacts()
      requireOwner('normal')
      const members = new Set(activeMembers().map(({ did }) => did))
      return all.map((contact) => ({
        ...contact,
        selectable: contact.selectable && !members.has(canonicalDid(contact.did)),
      }))
    }

    /** With the applicant's DID. */
    async function applications(): Promise<readonly (Application & { did: string })[]> {
      // Requests exist for the owner only while joining needs approval. That setting may be
      // switched off during the wait, so it is checked on both sides of it.
      const requireApproval = () => {
        const groupId = requireOwner('normal')
        if (access().confirmJoin !== true) throw fail('ERR_FORBIDDEN')
        return groupId
      }
      const groupId = requireApproval()
      const open = await normal.listGroupApplications(groupId)
      requireApproval()
      return open
        .filter((each) => each.groupId === groupId && isValidDid(each.applicantDid))
        .map(({ applicantDid, appliedAt = 0, memo }) => {
          const did = canonicalDid(applicantDid)
          const id = applicationId(did, appliedAt)
          return { id, did, appliedAt, ...lookOf(did), ...(memo && { message: memo }) }
        })
    }

    // Without a duration this unmutes.
    async function setMute(did: string, duration?: MuteDuration): Promise<void> {
      const groupId = await verifyOwner()
      const { memberRef, muteUntil } = requireMember(did)
      const isMuted = mutes.isMuteActive(muteUntil)
      // The call has to change something: muting someone already muted gives true === true and
      // fails, as does unmuting someone who is not. Unmuting a muted member gives true === false
      // and goes on.
      if (isMuted === (duration !== undefined)) throw fail('ERR_INVALID_STATE')
      const until = duration ? mutes.untilFromDuration(DURATIONS[duration]) : 0
      await normal.setGroupMuteMember(groupId, memberRef, until)
    }

    /** By whom they are about. One that may have happened unheard is tried again as it was. */
    const removals = new Map<string, () => Promise<unknown>>()

    // The checks run once, and the returned function holds the group and member they found. A
    // retry can thus be sent even if the member has since left the roster, where `requireMember`
    // would refuse it.
    const prepareRemoval = async (key: string): Promise<() => Promise<unknown>> => {
      const { groupId, kind } = membership()
      if (kind === 'privacy') {
        await requireAuthor(key)
        return () => directory.removeAnonymousMember(groupId, key)
      }
      const { memberRef } = requireMember(key)
      return () => directory.removeMember(groupId, memberRef)
    }

    /** An exit that may have happened, though nobody heard of it, is tried again as it was. */
    let exiting: (() => Promise<void>) | undefined

    async function prepareExit(kind: 'leave' | 'dissolve'): Promise<() => Promise<void>> {
      membership()
      await group.verifyMemberAccess()
      const { role } = access(true)
      const { groupId, kind: groupKind } = membership()
      // An owner can only dissolve and others can only leave. An owner who asks to leave gives
      // true !== false and is refused.
      if ((role === 'owner') !== (kind === 'dissolve')) throw fail('ERR_FORBIDDEN')
      if (groupKind === 'privacy') {
        return kind === 'dissolve'
          ? () => privacy.dissolvePrivacyGroupFlow(accountDid, groupId)
          : () => privacy.leavePrivacyGroupFlow(accountDid, groupId)
      }
      return kind === 'dissolve'
        ? () => normal.dissolveGroup(groupId, accountDid)
        : () => normal.leaveGroup(groupId, accountDid)
    }

    // This form's own view of requests, which `decide` passes over when it tells the others.
    let reload: (() => void) | undefined

    function watchRequests(groupId: string, changed: () => void): () => void {
      const views = requestViews.get(groupId) ?? new Set()
      requestViews.set(groupId, views)
      const view = () => {
        // Changes are passed on only while the app is active.
        if (core.appState() === 'active') changed()
      }
      reload = view
      views.add(view)
      return () => {
        views.delete(view)
        // Groups that no form shows any more do not stay in the map.
        if (views.size === 0) requestViews.delete(groupId)
      }
    }

    return {
      access,
      read,
      contacts,

      // Expects a canonical DID, since it is compared with canonical ones. A privacy group has no
      // list to look in, so the answer there is false.
      hasMember(did: string): boolean {
        if (access().kind === 'privacy' || !isValidDid(did)) return false
        return activeMembers().some((member) => member.did === did)
      },

      /** Says when they were last there, as far as they let the account see it. */
      async muteCandidatePresence(rows: readonly MemberRow[]): Promise<readonly MemberRow[]> {
        requireOwner('normal')
        const { presence, contacts: people } = data
        // Nobody is asked about until the block list is ready, and blocked people are left out
        // after that.
        const readable = people?.blockReady()
          ? rows.flatMap(({ key }) => (people.contacts.isBlocked(key) ? [] : [key]))
          : []
        if (!presence || readable.length === 0) return rows
        try {
          // Presence is an extra: if it cannot be loaded, the rows go back without it and the
          // search still works. Lost ownership does throw, below.
          await presence.loadPresenceMany(readable)
        } catch {
          console.warn('[desktop-group-members] candidate presence unavailable')
          return rows
        }
        requireOwner('normal')
        return rows.map((row) => {
          const seen = readable.includes(row.key) ? presence.presenceSnapshot(row.key) : undefined
          if (!seen?.visible || seen.coarse === 'unspecified') return row
          return { ...row, presence: { kind: 'seen', bucket: seen.coarse } }
        })
      },

      /** Reads the group and its members at the store. */
      async refresh(): Promise<void> {
        const { groupId, kind } = membership()
        // There is no roster to read in a privacy group, so confirming the account's own access is
        // all there is to refresh.
        if (kind === 'privacy') {
          await group.verifyMemberAccess()
          membership()
          return
        }
        await facts.refresh(groupId)
        membership()
        if (facts.memberCount(groupId).status !== 'ready') throw fail('ERR_GROUP_ROSTER')
        // Called for its throw: only a roster that has the account in it may mark the group as
        // admitted below.
        activeMembers()
        const record = groups.getMyGroup(groupId)
        if (record) info.setAdmitted(record, true)
        access()
      },

      async requests(): Promise<readonly Application[]> {
        const open = await applications()
        // Replaces the applicants watched before, so that their names and pictures can arrive
        // after the list.
        watchApplicants(open.map(({ did }) => did))
        return open.map(({ did, ...application }) => application)
      },

      /** How the applicant looks by now: whoever is new gets a name after a while. */
      applicantLook: (id: string) => lookOf(applicantOf(id)),

      /** Whose messages these are, by key and code name. */
      async author(senderKey: string): Promise<{ readonly key: string; readonly label: string }> {
        requireOwner('any')
        if (access().kind !== 'privacy') throw fail('ERR_INVALID_STATE')
        const groupId = await verifyOwner('any')
        const key = fromSender(senderKey)
        if (key === undefined) throw fail('ERR_ARGUMENT')
        await requireAuthor(key)
        const label = facts.pseudonymFromSignPubHex(groupId, key)
        // The sender is resolved a second time, because the open chat may have changed during the
        // waits. A key that no longer matches must not be offered for removal.
        if (fromSender(senderKey) !== key || !PSEUDONYM.test(label)) throw fail('ERR_INVALID_STATE')
        return { key, label }
      },

      /** By DID, or by the signing key of an author in a privacy group. */
      async remove(key: string): Promise<void> {
        await verifyOwner('any')
        // A removal that failed is still in the map and is sent again unchanged, though ownership
        // is verified each time. It is forgotten only once it succeeds.
        const removal = removals.get(key) ?? (await prepareRemoval(key))
        removals.set(key, removal)
        await removal()
        removals.delete(key)
      },

      async decide(id: string, decision: 'approve' | 'reject'): Promise<void> {
        await verifyOwner()
        // The list is fetched anew and both DID and time must match, so a request that was
        // withdrawn or made again is refused.
        const application = (await applications()).find((each) => each.id === id)
        if (!application) throw fail('ERR_INVALID_STATE')
        const groupId = requireOwner('normal', true)
        const isApproved = decision === 'approve'
        await admitting(() => directory.resolveApplication(groupId, application.did, isApproved))
        // Other forms on this group have to read their requests again. This one is left out, as
        // its own list drops the row after the decision.
        for (const view of requestViews.get(groupId) ?? []) if (view !== reload) view()
      },

      async setMuteAll(value: boolean): Promise<void> {
        const groupId = await verifyOwner()
        // A duration of 0 mutes without end, and an end time of 0 lifts the mute.
        await normal.setGroupMuteAll(groupId, value ? mutes.untilFromDuration(0) : 0)
      },

      mute: (did: string, duration: MuteDuration) => setMute(did, duration),
      unmute: (did: string) => setMute(did),

      /** One after the other, by their ids among the contacts. Whoever came before a failure stays. */
      async add(ids: readonly string[]): Promise<void> {
        await verifyOwner()
        const available = new Map(
          (await contacts()).flatMap(({ id, did, selectable }) => (selectable ? [[id, did]] : [])),
        )
        const dids = ids.flatMap((id) => available.get(id) ?? [])
        // The whole choice is refused before anything is written if it is empty, has an unknown or
        // unselectable id, or repeats one. For a, b, a there are three DIDs for three ids, but the
        // set has only two.
        if (dids.length === 0 || dids.length !== ids.length || new Set(ids).size < ids.length) {
          throw fail('ERR_INVALID_STATE')
        }
        for (const did of dids) {
          // Each addition waits for the store, so ownership is checked again before the next.
          const groupId = requireOwner('normal', true)
          await admitting(() => directory.addMembers(groupId, [did]))
        }
      },

      async exit(kind: 'leave' | 'dissolve'): Promise<void> {
        // Kept after a failure, so a later call repeats the same exit whatever kind it names. If
        // the preparation itself throws, nothing is kept and the next call starts afresh.
        exiting ??= await prepareExit(kind)
        await exiting()
      },

      /** Tells of whatever `read` may answer anew, and in a view of requests when those are others. */
      subscribe(changed: () => void, requestsChanged?: () => void): () => void {
        const { groupId, kind } = membership()
        const { role, confirmJoin } = access()
        let isOver = false
        // Several stores may change together, and the form is told once. `isOver` stops a notice
        // that was already waiting when the subscription ended.
        const tell = oncePerTurn(() => {
          if (!isOver) changed()
        })
        const releases = [
          groups.subscribeMyGroups(tell),
          info.subscribe(tell),
          data.display.subscribe(tell),
          core.messages.subscribe(() => {
            const now = core.messages.getConversation(conversationId)
            // Messages change the conversations often; this matters only when the conversation is
            // gone or belongs to another group or kind.
            if (now?.groupId !== groupId || now.kind !== kind) tell()
          }),
        ]
        // Role and approval are those at the time of subscribing. If they change, the form has to
        // subscribe again to hear of requests.
        if (requestsChanged && kind === 'group' && role === 'owner' && confirmJoin) {
          releases.push(watchRequests(groupId, requestsChanged))
        }
        return () => {
          isOver = true
          for (const release of releases) release()
        }
      },

      // Ends only the watches on people. Subscriptions end through the function that `subscribe`
      // returned.
      close(): void {
        watchMembers([])
        watchApplicants([])
      },
    }
  }
}
