import { createListeners, messageOf } from '../../../lib/index.ts'
import type { GroupMember, MyGroup } from '../membership.ts'

export interface GroupsStorePorts<Db> {
  repository: {
    getAccountDb(): Db | null
    openAccountDb(did: string): Promise<Db>
    loadMyGroups(db: Db): Promise<readonly MyGroup[]>
    loadDissolvedGroupIds(db: Db): Promise<readonly string[]>
    loadGroupMembers(db: Db, groupId: string): Promise<readonly GroupMember[]>
    upsertMyGroup(db: Db, group: MyGroup): Promise<void>
    removeMyGroup(db: Db, groupId: string, isDissolved: boolean): Promise<void>
    replaceGroupMembers(db: Db, groupId: string, members: readonly GroupMember[]): Promise<void>
    upsertGroupMember(db: Db, member: GroupMember): Promise<void>
    removeGroupMember(db: Db, groupId: string, memberRef: string): Promise<void>
  }
  serverTimeNow(): number
}

type Roster = readonly GroupMember[]

const NOBODY: Roster = []

const isSameGroup = (a: MyGroup, b: MyGroup): boolean =>
  a.role === b.role && a.joinedAt === b.joinedAt && (a.muted ?? false) === (b.muted ?? false)

const isSameMember = (a: GroupMember, b: GroupMember): boolean =>
  a.groupId === b.groupId &&
  a.role === b.role &&
  a.joinedEpoch === b.joinedEpoch &&
  a.status === b.status &&
  (a.muteUntil ?? 0) === (b.muteUntil ?? 0)

/** In any order. A roster that names somebody twice is like no other. */
function sameMembers(before: Roster | undefined, after: Roster): boolean {
  if (before?.length !== after.length) return false
  const known = new Map(before.map((member) => [member.memberRef, member]))
  const named = new Set(after.map(({ memberRef }) => memberRef))
  if (known.size !== before.length || named.size !== after.length) return false
  return after.every((member) => {
    const same = known.get(member.memberRef)
    return same !== undefined && isSameMember(same, member)
  })
}

export type GroupsStore = ReturnType<typeof createGroupsStore>

/**
 * To which groups the signed-in account belongs, and who is in the normal ones, as far as it is
 * known here. A change makes new lists and records, and what has not changed stays the same object.
 */
export function createGroupsStore<Db>({ repository, serverTimeNow }: GroupsStorePorts<Db>) {
  const warn = (error: unknown) => console.warn('[groups] 写库失败:', messageOf(error))
  const listeners = createListeners<[]>(warn)
  let owner: string | null = null
  let isLoading = false
  /** Raised by whatever replaces the whole state, so that a load that was overtaken is dropped. */
  let generation = 0
  let groups: readonly MyGroup[] = []
  const rosters = new Map<string, Roster>()
  const mutedUntil = new Map<string, number>()
  const recovering = new Set<string>()
  const dissolved = new Set<string>()
  /** By record, so that it ends with another stay. */
  const ending = new WeakSet<MyGroup>()
  /** The records and rosters that the database has, or is about to have. */
  let written = new WeakSet<object>()
  /** The roster that each list of the store became. */
  const rosterOfSource = new WeakMap<object, Roster>()
  let lastWrite = Promise.resolve()

  function write(work: (db: Db) => Promise<void>, record?: object): void {
    const db = owner !== null && !isLoading ? repository.getAccountDb() : null
    if (db === null) return
    if (record) written.add(record)
    lastWrite = work(db).catch((error) => {
      if (record) written.delete(record)
      warn(error)
    })
  }

  function enter(did: string | null): void {
    generation++
    owner = did
    isLoading = did !== null
    groups = []
    for (const state of [rosters, recovering, dissolved]) state.clear()
    listeners.emit()
  }

  const getMyGroup = (groupId: string): MyGroup | undefined =>
    groups.find((group) => group.groupId === groupId)

  function setFlag(flags: Set<string>, groupId: string, isOn: boolean): void {
    if (flags.has(groupId) === isOn) return
    if (isOn) flags.add(groupId)
    else flags.delete(groupId)
    listeners.emit()
  }

  function hasGroupMembersSnapshot(groupId: string, source: object): boolean {
    const roster = rosters.get(groupId)
    return roster !== undefined && rosterOfSource.get(source) === roster && written.has(roster)
  }

  const others = (groupId: string, memberRef: string): Roster =>
    (rosters.get(groupId) ?? NOBODY).filter((member) => member.memberRef !== memberRef)

  function showRoster(groupId: string, roster: Roster): void {
    rosters.set(groupId, roster)
    listeners.emit()
  }

  async function read(did: string) {
    const db = await repository.openAccountDb(did)
    const [stored, dissolvedIds] = await Promise.all([
      repository.loadMyGroups(db),
      repository.loadDissolvedGroupIds(db),
    ])
    const members: [string, Roster][] = []
    for (const { groupId } of stored) {
      members.push([groupId, await repository.loadGroupMembers(db, groupId)])
    }
    return { stored, dissolvedIds, members }
  }

  return {
    subscribeMyGroups: listeners.add,
    allMyGroups: (): readonly MyGroup[] => groups,
    getMyGroup,
    getMyGroupIds: (): string[] => groups.map(({ groupId }) => groupId),
    getGroupMembers: (groupId: string): Roster => rosters.get(groupId) ?? NOBODY,
    hasGroupMembersSnapshot,
    isMyGroupsReady: (): boolean => owner !== null && !isLoading,
    /** Once the database has what was changed until now. Never fails. */
    whenWritten: (): Promise<void> => lastWrite,

    /** Never fails: what cannot be read counts as no groups. */
    async loadGroupsForDid(did: string): Promise<void> {
      enter(did)
      const current = generation
      try {
        const { stored, dissolvedIds, members } = await read(did)
        if (current !== generation) return
        groups = stored
        for (const groupId of dissolvedIds) dissolved.add(groupId)
        for (const [groupId, roster] of members) rosters.set(groupId, roster)
        written = new WeakSet<object>([...stored, ...rosters.values()])
      } catch (error) {
        warn(error)
      }
      if (current !== generation) return
      isLoading = false
      listeners.emit()
    },

    clearGroupsInMemory: (): void => enter(null),

    clearGroupsForDid(did: string): void {
      if (did === owner) enter(null)
    },

    /** A `joinedAt` of 0 says nothing: the known one stays, and a new group was joined now. */
    upsertMyGroup(group: MyGroup): void {
      const { groupId } = group
      const known = getMyGroup(groupId)
      const joinedAt = group.joinedAt || (known ? known.joinedAt : serverTimeNow())
      const next = { ...group, joinedAt }
      const isSame = known !== undefined && isSameGroup(known, next) && !dissolved.has(groupId)
      if (isSame && written.has(known)) return
      const record = isSame ? known : next
      dissolved.delete(groupId)
      if (!isSame) {
        groups = [...groups.filter((other) => other !== known), record]
        listeners.emit()
      }
      write((db) => repository.upsertMyGroup(db, record), record)
    },

    /** The roster stays. Of a group that is marked as dissolved, the database remembers that. */
    removeMyGroup(groupId: string): void {
      const roster = rosters.get(groupId)
      if (roster) written.delete(roster)
      if (getMyGroup(groupId)) {
        groups = groups.filter((group) => group.groupId !== groupId)
        listeners.emit()
      }
      const isDissolved = dissolved.has(groupId)
      write((db) => repository.removeMyGroup(db, groupId, isDissolved))
    },

    /** Takes a whole roster. One that came from the same `source` as before is not looked at. */
    setGroupMembers(groupId: string, members: Roster | (() => Roster), source?: object): void {
      if (source && hasGroupMembersSnapshot(groupId, source)) return
      const before = rosters.get(groupId)
      const after = typeof members === 'function' ? members() : members
      const isSame = before !== undefined && sameMembers(before, after)
      const roster = isSame ? before : after
      if (!isSame) showRoster(groupId, roster)
      if (source) rosterOfSource.set(source, roster)
      if (written.has(roster)) return
      write((db) => repository.replaceGroupMembers(db, groupId, roster), roster)
    },

    upsertGroupMember(member: GroupMember): void {
      showRoster(member.groupId, [...others(member.groupId, member.memberRef), member])
      write((db) => repository.upsertGroupMember(db, member))
    },

    removeGroupMember(groupId: string, memberRef: string): void {
      showRoster(groupId, others(groupId, memberRef))
      write((db) => repository.removeGroupMember(db, groupId, memberRef))
    },

    /** While the group's key is missing and asked for. */
    setGroupRecovering: (groupId: string, isOn: boolean) => setFlag(recovering, groupId, isOn),
    isGroupRecovering: (groupId: string): boolean => recovering.has(groupId),

    /** While the account is out of a group that stays until its last words are read. */
    setGroupEnding(groupId: string, isOn: boolean): void {
      const group = getMyGroup(groupId)
      if (!group || ending.has(group) === isOn) return
      if (isOn) ending.add(group)
      else ending.delete(group)
      listeners.emit()
    },
    isGroupEnding(groupId: string): boolean {
      const group = getMyGroup(groupId)
      return group !== undefined && ending.has(group)
    },

    /** The account was a member when the group ended. To be set before the group is removed. */
    setGroupDissolved: (groupId: string, isOn: boolean) => setFlag(dissolved, groupId, isOn),
    isGroupDissolved: (groupId: string): boolean => dissolved.has(groupId),

    /** Until when only the owner may write; 0 for no mute. */
    getMuteAllUntil: (groupId: string): number => mutedUntil.get(groupId) ?? 0,

    setMuteAllUntil(groupId: string, until: number): void {
      const end = Math.max(0, Math.trunc(until))
      if (end === (mutedUntil.get(groupId) ?? 0)) return
      mutedUntil.set(groupId, end)
      listeners.emit()
    },
  }
}
