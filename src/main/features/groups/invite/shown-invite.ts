import type { GroupInviteInfo } from '@quorl/app-core/domains/group/services'
import type { GroupInfoProfile, InviteLinkView } from '../../../../bridge/groups/index.ts'
import type { DesktopGroupServices, GroupInfoData } from '../../../account/groups/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import { inviteLinkView, withKnownExpiry } from './invite-link.ts'

export interface ShownInvitePorts {
  readonly groupId: string
  readonly selfDid: string
  readonly info: Pick<GroupInfoData, 'checkInviteMembership' | 'profile'>
  readonly invites: Pick<
    DesktopGroupServices['invites'],
    'getGroupInviteExpiry' | 'loadGroupInvite'
  >
  /** Throws once the form or its session is over. */
  assertLive(): void
  serverTimeNow(): number
}

export interface ActiveLink {
  readonly read: GroupInviteInfo
  readonly value: Extract<InviteLinkView, { status: 'active' }>
}

const READ_MS = 20_000

/** The invitation into a group as a form shows it now, and as the store has it. */
export function createShownInvite(ports: ShownInvitePorts) {
  const { groupId, selfDid, info, invites, assertLive, serverTimeNow } = ports
  const lifetime = new AbortController()
  let profile = allowed()
  const { kind } = profile
  /** Missing while it is read. The revision tells which change of its end it includes. */
  let shown: { readonly read: GroupInviteInfo; readonly revision?: string } | undefined

  /** Throws for whoever may not see the link. In a privacy group that is everybody but its owner. */
  function allowed(): GroupInfoProfile {
    assertLive()
    const found = info.profile()
    if (found.role === 'former-member') throw new DesktopSessionError('ERR_NOT_MEMBER')
    if (found.kind === 'privacy' && found.role !== 'owner') {
      throw new DesktopSessionError('ERR_FORBIDDEN')
    }
    return found
  }

  function access(): GroupInfoProfile {
    profile = allowed()
    return profile
  }

  const request = () => ({ groupId, selfDid, privacy: kind === 'privacy', name: profile.name })
  const view = () => shown && inviteLinkView(shown.read, profile, serverTimeNow())
  const knownOf = ({ ver }: GroupInviteInfo) => invites.getGroupInviteExpiry(selfDid, groupId, ver)

  /** Whether the end of the link is another by now than the one that is shown. */
  const isOutdated = (): boolean =>
    shown !== undefined && knownOf(shown.read)?.revision !== shown.revision

  function settled(read: GroupInviteInfo): GroupInviteInfo {
    if (!read.isOwner || read.ver === 0) return read
    const known = knownOf(read)
    if (!known) throw new DesktopSessionError('ERR_INVITE_VERSION_CHANGED')
    return withKnownExpiry(read, known, kind, serverTimeNow())
  }

  return {
    access,
    request,
    view,
    isOutdated,
    signal: lifetime.signal,

    get profile(): GroupInfoProfile {
      return profile
    },
    get link(): GroupInviteInfo | undefined {
      return shown?.read
    },
    get revision(): string | undefined {
      return shown?.revision
    },

    requireOwner(): GroupInviteInfo {
      if (profile.role === 'owner' && shown?.read.isOwner) return shown.read
      throw new DesktopSessionError('ERR_FORBIDDEN')
    },

    requireActive(): ActiveLink {
      const value = view()
      if (shown && value?.status === 'active' && !isOutdated()) return { read: shown.read, value }
      throw new DesktopSessionError('ERR_INVALID_STATE')
    },

    /** The link as the store has it. A store that does not answer is not waited for. */
    async read(checksMembership = false): Promise<GroupInviteInfo> {
      const signal = AbortSignal.any([lifetime.signal, AbortSignal.timeout(READ_MS)])
      const { promise: late, reject } = Promise.withResolvers<never>()
      signal.addEventListener('abort', () =>
        reject(new DesktopSessionError('ERR_GROUP_INVITE_LOAD')),
      )
      async function load(): Promise<GroupInviteInfo> {
        if (checksMembership) await info.checkInviteMembership()
        signal.throwIfAborted()
        access()
        return invites.loadGroupInvite(request(), signal)
      }
      const found = await Promise.race([load(), late])
      access()
      return settled(found)
    },

    adopt(read: GroupInviteInfo): void {
      shown = { read: settled(read), revision: knownOf(read)?.revision }
    },
    forget(): void {
      shown = undefined
    },

    /** Ends what is being read. */
    close: () => lifetime.abort(),
  }
}
