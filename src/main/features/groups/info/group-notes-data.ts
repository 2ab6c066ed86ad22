/*
 * Reads and writes the announcement of one group and the account's private note about it. Opening
 * fixes the group and its kind and loads what the account has kept; after that current, refresh,
 * save and markSeen check session, conversation and role anew, as these can change while the
 * object is held. Notes go to the note service, while an announcement goes through the writer into
 * info.save. The flow reads with current whenever subscribe tells of a change.
 */
import type { AppCore } from '@quorl/app-core/api'
import { sessionIdOf } from '@quorl/app-core/domains/conversation'
import type { AnnouncementText } from '@quorl/app-core/domains/group'
import { canonicalDid, isValidDid } from '@quorl/app-core/lib'
import type {
  GroupAnnouncement,
  GroupNotesState,
  GroupRole,
} from '../../../../bridge/groups/index.ts'
import type { AccountData } from '../../../account/data/index.ts'
import type { GroupInfoData } from '../../../account/groups/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'

export interface GroupNotesPorts {
  readonly core: Pick<AppCore, 'messages'>
  readonly data: AccountData
  readonly info: Pick<GroupInfoData, 'memberAccess' | 'profile' | 'save' | 'subscribe'>
  readonly conversationId: string
  assertSession(): void
}

export type GroupNotesData = Awaited<ReturnType<typeof openGroupNotesData>>

const REFRESH_ERROR = 'ERR_GROUP_NOTES_REFRESH'

/** What is written about one group: its announcement, and what the account notes for itself. */
export async function openGroupNotesData(ports: GroupNotesPorts) {
  const { core, data, info, conversationId, assertSession } = ports
  const { messages } = core
  const { groups: directory, accountDid, display } = data
  const { groups, announcements, notes, announcementWriter } = directory.services

  // The session is checked first, then that the messages still belong to this account, and only
  // then is the conversation looked up. A conversation that is hidden counts as not found, just
  // like one that is missing or of another kind.
  function group() {
    assertSession()
    if (messages.ownerDid() !== accountDid) throw new DesktopSessionError('ERR_STALE_SESSION')
    const conversation = messages.getConversation(conversationId)
    const { groupId, kind } = conversation ?? {}
    const sessionId = conversation && sessionIdOf(conversation, accountDid)
    const isVisible = sessionId && data.prefs.isConvVisible(sessionId)
    if (!groupId || !isVisible || (kind !== 'group' && kind !== 'privacy')) {
      throw new DesktopSessionError('ERR_GROUP_NOT_FOUND')
    }
    return { groupId, kind }
  }

  // Fixed for the life of this object; role() compares each later lookup with them and gives up
  // the session if they differ.
  const { groupId, kind } = group()
  const isPrivacy = kind === 'privacy'
  let hasLeft = false

  /** Whoever has left once and is in the group again is shown it anew. */
  function role(): GroupRole {
    const now = group()
    const { role: current } = info.profile()
    const isInside = current !== 'former-member'
    if (now.groupId !== groupId || now.kind !== kind || (hasLeft && isInside)) {
      throw new DesktopSessionError('ERR_STALE_SESSION')
    }
    // Once true, this can't go back to false: a later call that finds the account inside again
    // throws above before it gets here.
    hasLeft = !isInside
    return current
  }

  function assertMember(): void {
    if (role() === 'former-member') throw new DesktopSessionError('ERR_NOT_MEMBER')
  }

  /** Only normal groups say who wrote it. */
  const authorOf = ({ by }: AnnouncementText): string | undefined =>
    !isPrivacy && isValidDid(by) ? canonicalDid(by) : undefined

  function shown(written: AnnouncementText): GroupAnnouncement {
    // Without a usable author, or without a display to name one, the publisher is simply the
    // owner.
    const author = authorOf(written)
    return {
      text: written.text,
      publishedAt: written.at,
      publisher:
        author && display
          ? {
              kind: 'member',
              name: display.peerName(author),
              avatarUrl: display.peerAvatarUrl(author),
            }
          : { kind: 'owner' },
    }
  }

  /** There can be one although its text is not here: sealed, or not read since the start. */
  function announcement(): GroupNotesState['announcement'] {
    const { hasEnc, plain } = announcements.getAnnouncement(groupId)
    const isThere = hasEnc || banner().visible
    if (isThere && !plain) return { status: 'failed', error: { code: REFRESH_ERROR } }
    return { status: 'ready', value: plain && shown(plain) }
  }

  function banner(): GroupNotesState['banner'] {
    const bannerId = announcements.getAnnouncementBannerId(accountDid, groupId)
    return bannerId === undefined ? { visible: false } : { visible: true, bannerId }
  }

  // current() is synchronous, so the note and the seen mark have to be loaded before it is first
  // called. Someone who has left is shown neither.
  if (role() !== 'former-member') {
    await Promise.all([
      notes.hydrateGroupNote(accountDid, groupId),
      announcements.hydrateAnnouncementSeen(accountDid, groupId),
    ])
  }

  return {
    current(): Omit<GroupNotesState, 'editor' | 'readReceipt'> {
      const current = role()
      // Someone who has left gets empty values that count as ready, so the page shows no error and
      // nothing of the group's content.
      if (current === 'former-member') {
        return {
          kind,
          role: current,
          banner: { visible: false },
          announcement: { status: 'ready', value: null },
          description: { status: 'ready', value: '' },
        }
      }
      return {
        kind,
        role: current,
        banner: banner(),
        announcement: announcement(),
        description: { status: 'ready', value: notes.getGroupNote(groupId, accountDid) },
      }
    },

    subscribe(listener: () => void): () => void {
      let watched: string | undefined
      let leave = () => {}

      /** The picture of whoever wrote the announcement. */
      function watchAuthor(): void {
        const { plain } = announcements.getAnnouncement(groupId)
        const author = plain && groups.getMyGroup(groupId) ? authorOf(plain) : undefined
        // The listener runs on each change of the group, so the watch is replaced only when the
        // author differs. The old one is released before the new one begins, which keeps at most
        // one open.
        if (author === watched) return
        watched = author
        leave()
        leave = (author && display.watchPeerAvatars(new Map([[author, undefined]]))) || (() => {})
        if (author) display.warmPeerCards([author])
      }

      watchAuthor()
      const release = info.subscribe(() => {
        watchAuthor()
        listener()
      })
      return () => {
        release()
        leave()
      }
    },

    /** Gives the announcement as the store has it. Nothing if there is none, or no answer. */
    async refresh(): Promise<GroupAnnouncement | null> {
      assertMember()
      const read = await announcements.refreshAnnouncement(accountDid, groupId, isPrivacy)
      // Checked again, as the account may have been removed while the store was being asked.
      assertMember()
      const { hasEnc, plain, sealedEpoch } = read
      // Something is written but can't be read here. Returning null would pass it off as no
      // announcement.
      if (hasEnc && !plain) throw new DesktopSessionError(REFRESH_ERROR)
      // A text with a negative sealedEpoch is held back too, so the flow makes no read receipt
      // from it.
      return plain && sealedEpoch >= 0 ? shown(plain) : null
    },

    async save(target: 'announcement' | 'description', text: string): Promise<void> {
      assertMember()
      // A note is the account's own, so any member may write one. Only the announcement below
      // needs the owner.
      if (target === 'description') {
        await notes.setGroupNote(accountDid, groupId, text, 'confirmed')
        return
      }
      if (info.memberAccess(true).role !== 'owner') throw new DesktopSessionError('ERR_FORBIDDEN')
      // The writer calls this back with the sealed text. Membership is checked once more right
      // before the save, as it may have ended in the meantime.
      const write = announcementWriter(async (announcementEnc) => {
        assertMember()
        await info.save({ announcementEnc })
      })
      await write({ selfDid: accountDid, groupId, isPrivacy, text })
    },

    async markSeen(bannerId: string): Promise<void> {
      assertMember()
      const isShown = await announcements.markAnnouncementBodySeen(accountDid, groupId, bannerId)
      // The banner named is not one that could be marked, for example because another has taken
      // its place.
      if (!isShown) throw new DesktopSessionError('ERR_INVALID_STATE')
    },
  }
}
