import { isDeepStrictEqual } from 'node:util'
import type { ChatMessage } from '@quorl/app-core/domains/message'
import { anchorFromLocalId, shortDid } from '@quorl/app-core/lib'
import { builtinAvatarIdFor } from '@quorl/ui-shared/assets/avatars'
import type { GroupAuthor } from '../../../../bridge/groups/index.ts'
import { builtinAvatarUrl } from '../../../account/avatars/index.ts'
import type { AccountData } from '../../../account/data/index.ts'

/** The group of an open chat. It stays that one, and of that kind, for as long as the chat is open. */
export interface ChatGroup {
  readonly groupId: string
  readonly kind: 'group' | 'privacy'
}

/** Stands for whoever can't be told from the others. */
export const SOMEBODY = '匿名成员'

const SIGNING_KEY = /^[0-9a-f]{64}$/i
const CODE = /^[a-z2-7]{5}$/

export const isCode = (text = ''): boolean => CODE.test(text)
export const isSigningKey = (text: string): boolean => SIGNING_KEY.test(text)

/** The key of an anonymous author. Where a message came without it, its id begins with it. */
function anonymousSenderKey({ id, senderSignPub }: ChatMessage): string | undefined {
  const key = senderSignPub ?? anchorFromLocalId(id)?.deviceHex
  return key && isSigningKey(key) ? key.toLowerCase() : undefined
}

export type Authors = ReturnType<typeof createAuthors>

/**
 * How the members of a group look beside what they write. Whoever looks as before keeps the record, by
 * which the rows know that nothing has changed.
 */
export function createAuthors(data: AccountData, { groupId, kind }: ChatGroup) {
  const { accountDid } = data
  let current = new Map<string, GroupAuthor>()
  let former: ReadonlyMap<string, GroupAuthor> = current

  function known(member: string, look: () => GroupAuthor): GroupAuthor {
    const seen = current.get(member)
    if (seen) return seen
    const next = look()
    const before = former.get(member)
    const author = before && isDeepStrictEqual(before, next) ? before : next
    current.set(member, author)
    return author
  }

  function anonymous(code: string, seed: string): GroupAuthor {
    const avatarUrl = builtinAvatarUrl(accountDid, builtinAvatarIdFor(seed))
    return { kind: 'anonymous', showAvatar: true, code, avatarUrl }
  }

  const byKey = (key: string): GroupAuthor =>
    known(key, () => {
      const code = data.groups.facts.pseudonymFromSignPubHex(groupId, key)
      return anonymous(code || SOMEBODY, key)
    })

  const byDid = (did: string): GroupAuthor =>
    known(did, () => {
      const isMine = did === accountDid
      const { display } = data
      return {
        kind: 'member',
        showAvatar: !isMine,
        name: display.peerName(did) || shortDid(did),
        avatarUrl: isMine ? display.accountAvatarUrl() : display.peerAvatarUrl(did),
      }
    })

  /** Missing as long as it isn't known in a privacy group. */
  const self = (): string | undefined =>
    kind === 'privacy' ? data.groups.facts.mySignPub(groupId) : accountDid

  /** By which members are told apart: a key, or else a DID. */
  function memberOf(row: ChatMessage): string | undefined {
    if (kind === 'group') return row.fromMe ? accountDid : row.senderDid
    return anonymousSenderKey(row) ?? (row.fromMe ? self() : undefined)
  }

  const authorOf = (member: string): GroupAuthor =>
    kind === 'privacy' ? byKey(member) : byDid(member)

  return {
    self,
    memberOf,
    authorOf,

    of(row: ChatMessage): GroupAuthor {
      const member = memberOf(row)
      if (member) return authorOf(member)
      if (kind === 'group')
        return known('', () => ({ kind: 'member', showAvatar: true, name: '群成员' }))
      const code = isCode(row.pseudonym) ? (row.pseudonym ?? '') : SOMEBODY
      return known(code, () => anonymous(code, code))
    },

    /** Another one whenever names and pictures may have changed. */
    look: (): unknown => current,

    lookAgain(): void {
      former = new Map([...former, ...current])
      current = new Map()
    },
  }
}

export const nameOf = (author: GroupAuthor): string =>
  author.kind === 'member' ? author.name : author.code
