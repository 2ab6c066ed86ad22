import { filterCandidates, MENTION_ALL } from '@quorl/app-core/domains/message/chat/wire'
import { canonicalDid, isValidDid } from '@quorl/app-core/lib'
import { builtinAvatarIdFor } from '@quorl/ui-shared/assets/avatars'
import type { CandidateQuery, MentionCandidate } from '../../../../bridge/groups/index.ts'
import type { Page } from '../../../../bridge/index.ts'
import { builtinAvatarUrl } from '../../../account/avatars/index.ts'
import type { AccountData } from '../../../account/data/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import { createTokens, pageOf } from '../../../ipc/index.ts'
import { outwardName } from '../../chat/index.ts'
import type { MentionHandle, MentionTarget } from '../../mentions/index.ts'
import { type Authors, type ChatGroup, isCode, isSigningKey, nameOf } from './authors.ts'

const PAGE_SIZE = 20

const mentionOf = (name: string): string => (name.startsWith('@') ? name : `@${name}`)

interface Roster {
  /** The list that it was made of. It is another one whenever somebody comes or goes. */
  readonly source: readonly string[]
  readonly self: string
  readonly others: ReadonlySet<string>
  readonly isMember: boolean
}

/** Those whom a draft can name, by their names. Each key behind an "@" asks for them. */
interface Named {
  readonly roster: Roster
  readonly look: unknown
  readonly isForAll: boolean
  readonly people: readonly { readonly did: string; readonly label: string }[]
}

interface MentionNamesPorts {
  readonly data: AccountData
  readonly group: ChatGroup
  readonly authors: Authors
  /** What the page's language calls all members. */
  everyone(): string
}

export type MentionNames = ReturnType<typeof openMentions>

/** Whom a draft in a group can name. The keys that the page gets for them end with it. */
export function openMentions({ data, group, authors, everyone }: MentionNamesPorts) {
  const { groupId, kind } = group
  const isAnonymous = kind === 'privacy'
  const tokens = createTokens()
  const issued = new Map<string, MentionTarget>()
  let roster: Roster | undefined
  let named: Named | undefined
  let watched: { readonly dids: string; release(): void } | undefined
  let isClosed = false

  const facts = () => data.groups.facts

  function normalised(member: string): string[] {
    if (isAnonymous) return isSigningKey(member) ? [member.toLowerCase()] : []
    return isValidDid(member) ? [canonicalDid(member)] : []
  }

  /** Nothing while nobody knows who is in the group. */
  function readRoster(): Roster | undefined {
    const source = facts().mentionMembers(groupId)
    const self = authors.self()
    if (!source || (!self && source.length > 0)) return undefined
    if (roster?.source === source && roster.self === (self ?? '')) return roster
    const others = new Set(source.flatMap(normalised))
    const isMember = normalised(self ?? '').some((own) => others.delete(own))
    roster = { source, self: self ?? '', others, isMember }
    return roster
  }

  async function rosterNow(): Promise<Roster> {
    if (!readRoster()) await facts().refresh(groupId)
    if (isClosed) throw new DesktopSessionError('ERR_STALE_SESSION')
    const known = readRoster()
    if (!known) throw new DesktopSessionError('ERR_GROUP_ROSTER')
    if (!known.isMember) throw new DesktopSessionError('ERR_FORBIDDEN')
    return known
  }

  const canNameAll = () => !isAnonymous && facts().getMyGroup(groupId)?.role === 'owner'

  function canName(did: string): boolean {
    const known = readRoster()
    if (isClosed || !known?.isMember) return false
    return did === MENTION_ALL ? canNameAll() : known.others.has(did)
  }

  function labelOf(did: string): string {
    if (did === MENTION_ALL) return everyone()
    const name = nameOf(authors.authorOf(did))
    if (isAnonymous && !isCode(name)) throw new DesktopSessionError('ERR_GROUP_ROSTER')
    return name
  }

  function issue(target: MentionTarget): string {
    const key = tokens('candidate', target.did, target.label)
    issued.set(key, target)
    return key
  }

  function candidateOf(did: string): MentionCandidate {
    const name = labelOf(did)
    const key = issue({ did, label: mentionOf(name) })
    if (did === MENTION_ALL) return { kind: 'all', key }
    const look = authors.authorOf(did)
    if (look.kind === 'anonymous') {
      return { kind: 'anonymous', key, code: look.code, avatarUrl: look.avatarUrl }
    }
    const avatarUrl = look.avatarUrl ?? builtinAvatarUrl(data.accountDid, builtinAvatarIdFor(did))
    return { kind: 'member', key, name, avatarUrl }
  }

  function namesIn(known: Roster): Named['people'] {
    const look = authors.look()
    const isForAll = canNameAll()
    const isSame = named?.roster === known && named.look === look && named.isForAll === isForAll
    if (named && isSame) return named.people
    if (!isAnonymous && named?.roster !== known) data.display.warmPeerCards([...known.others])
    const dids = [...(isForAll ? [MENTION_ALL] : []), ...known.others]
    const people = dids.map((did) => ({ did, label: labelOf(did).toLowerCase() }))
    named = { roster: known, look, isForAll, people }
    return people
  }

  /** Pictures are fetched for those who are in sight. */
  function watch(dids: readonly string[]): void {
    const people = dids.filter((did) => did !== MENTION_ALL)
    const name = people.join(' ')
    if (isAnonymous || watched?.dids === name) return
    watched?.release()
    const looks = new Map(people.map((did) => [did, undefined]))
    watched = { dids: name, release: data.display.watchPeerAvatars(looks) }
  }

  return {
    /** Those whose names fit, a page of them. */
    async search({ query, cursor }: CandidateQuery): Promise<Page<MentionCandidate>> {
      const people = namesIn(await rosterNow())
      const wanted = query.trim().toLowerCase()
      const matches = isAnonymous
        ? people.filter(({ label }) => label.startsWith(wanted))
        : filterCandidates(people, wanted)
      const { items, nextCursor } = pageOf(matches, {
        cursor,
        size: PAGE_SIZE,
        cursorAfter: ({ did }) => tokens('cursor', wanted, did),
      })
      const dids = items.map(({ did }) => did)
      watch(dids)
      return { items: dids.map(candidateOf), nextCursor }
    },

    /** The author of a message in a privacy group. `find` answers who that is now. */
    async fromAuthor(find: () => string | undefined): Promise<MentionCandidate> {
      const member = find()
      if (!isAnonymous || member === 'self') throw new DesktopSessionError('ERR_INVALID_STATE')
      if (member === undefined) throw new DesktopSessionError('ERR_ARGUMENT')
      await rosterNow()
      // Whoever has just joined can write before the list has them.
      if (!canName(member)) await facts().refresh(groupId)
      if (!canName(member)) throw new DesktopSessionError('ERR_INVALID_STATE')
      return candidateOf(member)
    },

    resolve(key) {
      const target = issued.get(key)
      return target && canName(target.did) ? target : undefined
    },

    restore(did, label) {
      const member = isAnonymous || did === MENTION_ALL ? did : normalised(did)[0]
      if (!member || !label.startsWith('@') || !canName(member)) return undefined
      return issue({ did: member, label })
    },

    outward: ({ did, label }) =>
      isAnonymous || did === MENTION_ALL ? label : mentionOf(outwardName(data, did)),

    close(): void {
      isClosed = true
      watched?.release()
      issued.clear()
    },
  } satisfies MentionHandle & Record<string, unknown>
}
