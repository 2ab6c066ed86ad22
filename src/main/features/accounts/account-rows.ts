import { createHash } from 'node:crypto'
import type { AppCore } from '@quorl/app-core/api'
import type { SavedIdentity } from '@quorl/app-core/domains/identity/accounts'
import { canonicalDid, didHex, didKey, personName, shortDid } from '@quorl/app-core/lib'
import { builtinAvatarIdFor } from '@quorl/ui-shared/assets/avatars'
import type { AccountRow } from '../../../bridge/accounts/index.ts'
import type { DesktopSession } from '../../../bridge/index.ts'
import { builtinAvatarIdOf, builtinAvatarUrl } from '../../account/avatars/index.ts'
import { type FindData, requireData } from '../../account/data/index.ts'
import type { DesktopOwner } from '../../account/owner/index.ts'

export interface AccountRowsPorts {
  readonly owner: DesktopOwner<AppCore>
  readonly findData: FindData
  listAccounts(): readonly SavedIdentity[]
}

/** What the page knows an account by. */
export const rowIdOf = (did: string): string =>
  createHash('sha256')
    .update(`desktop-account/${didHex(did)}`)
    .digest('hex')

const isSame = (a: ReadonlyMap<string, string>, b: ReadonlyMap<string, string>): boolean =>
  a.size === b.size && [...a].every(([did, ref]) => b.get(did) === ref)

export type AccountRows = ReturnType<typeof openAccountRows>

/**
 * The saved accounts as the signed-in one sees them. Of the others it shows what is stored here, and
 * their photos once it has fetched them.
 */
export function openAccountRows(
  { owner, findData, listAccounts }: AccountRowsPorts,
  session: DesktopSession,
  changed: () => void,
) {
  const data = owner.readLocal(session, (core) => requireData(findData, core, session))
  const { accountDid, display, myProfile } = data
  const stopListening = myProfile.subscribe(changed)
  let photos: ReadonlyMap<string, string> = new Map()
  let stopWatching = () => {}

  function watch(next: ReadonlyMap<string, string>): void {
    if (isSame(next, photos)) return
    photos = next
    stopWatching()
    stopWatching = (next.size > 0 && display.watchPeerAvatars(next)) || (() => {})
  }

  const defaultAvatar = (did: string) =>
    builtinAvatarUrl(accountDid, builtinAvatarIdFor(canonicalDid(did)))

  async function lookOf(did: string, seen: Map<string, string>) {
    const { nickname, username, avatarRef = '' } = await myProfile.profileOf(didKey(did))
    if (avatarRef.startsWith('avatar/')) seen.set(did, avatarRef)
    const builtin = builtinAvatarIdOf(avatarRef)
    return {
      title: personName({ nickname, username }, shortDid(did)),
      username,
      avatarUrl: builtin ? builtinAvatarUrl(accountDid, builtin) : display.peerAvatarUrl(did),
    }
  }

  return {
    async read(): Promise<AccountRow[]> {
      await data.ready
      owner.assertSession(session)
      const own = myProfile.read()
      const seen = new Map<string, string>()
      const rows = await Promise.all(
        listAccounts().map(async ({ did }) => {
          const current = didKey(did) === didKey(accountDid)
          const { title, username, avatarUrl } = current ? own : await lookOf(did, seen)
          return {
            id: rowIdOf(did),
            did: didHex(did),
            shortDid: shortDid(did),
            current,
            title,
            username,
            avatarUrl: avatarUrl ?? defaultAvatar(did),
          }
        }),
      )
      owner.assertSession(session)
      watch(seen)
      return rows
    },

    close(): void {
      stopListening()
      watch(new Map())
    },
  }
}
