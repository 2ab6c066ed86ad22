/*
 * Builds, for a window, the form servers behind a group's panel and a group's notes. Both open a
 * group through `openGroup`, which reads the account's core and data together and ties the group's
 * data port to the session. The panel's server adds avatars and the shared saves before starting
 * its flow; the notes' server first waits until the groups are ready.
 */
import type { AppCore } from '@quorl/app-core/api'
import type { ChatScope } from '../../../../bridge/chat/index.ts'
import { parseGroupInfoRequest, parseGroupNotesRequest } from '../../../../bridge/groups/index.ts'
import type { DesktopSession } from '../../../../bridge/index.ts'
import type { FormAvatars } from '../../../account/avatars/index.ts'
import { type FindData, requireData } from '../../../account/data/index.ts'
import type { GroupInfoData } from '../../../account/groups/index.ts'
import { createSaves, type DesktopOwner } from '../../../account/owner/index.ts'
import { createFormServer, type WindowFeature } from '../../../ipc/index.ts'
import type { GroupChange } from './group-draft.ts'
import { createGroupInfoData } from './group-info-data.ts'
import { createGroupInfoFlow } from './group-info-flow.ts'
import { openGroupNotesData } from './group-notes-data.ts'
import { createGroupNotesFlow } from './group-notes-flow.ts'

export interface GroupInfoPorts {
  readonly owner: DesktopOwner<AppCore>
  readonly findData: FindData
  readonly groupAvatars: FormAvatars['groupAvatars']
}

/** Groups' panels, and the texts that are written about groups. */
export function createGroupInfoFeature(ports: GroupInfoPorts): WindowFeature {
  const { owner, findData, groupAvatars } = ports
  // Made once for the feature, so panels in different windows get their saves from the same
  // source, told apart by session and conversation.
  const openSaves = createSaves<GroupChange>(owner)

  /**
   * What the user has asked for is done although the form is closed meanwhile, and never while
   * another account comes: so only the session is asked for, and each write has its turn.
   */
  function openGroup(session: DesktopSession, conversationId: string) {
    const { core, data } = owner.readLocal(session, (core) => ({
      core,
      data: requireData(findData, core, session),
    }))
    const assertSession = () => owner.assertSession(session)
    const port = createGroupInfoData(core, data)(conversationId, assertSession)
    // Only `save` and `setMuted` are wrapped to take the account's turn. The rest of the port,
    // `refresh` among them, is spread in as it is and runs without one.
    const info: GroupInfoData = {
      ...port,
      save: (fields, turn) => owner.use(session, () => port.save(fields, turn)),
      setMuted: (value) => owner.use(session, () => port.setMuted(value)),
    }
    return { core, data, info, conversationId, assertSession }
  }

  const createGroupInfoServer = (windowId: number) =>
    createFormServer({
      owner,
      parse: parseGroupInfoRequest,
      fallbackCode: 'ERR_GROUP_INFO_LOAD',
      open({ session, conversationId }, handle) {
        const { data, info } = openGroup(session, conversationId)
        const { work } = data.attachmentMedia
        return createGroupInfoFlow(
          { session, conversationId },
          {
            data: info,
            avatars: groupAvatars(windowId, session, handle.assertForm),
            saves: openSaves({ session, what: conversationId, work }),
          },
          handle,
        )
      },
    })

  const createGroupNotesServer = () =>
    createFormServer({
      owner,
      parse: parseGroupNotesRequest,
      fallbackCode: 'ERR_GROUP_NOTES_LOAD',
      async open(scope: ChatScope, handle) {
        const group = openGroup(scope.session, scope.conversationId)
        const { groups } = group.data
        await groups.ready()
        // The form may have been closed while the groups were being made ready, so it is checked
        // again before the notes are opened.
        handle.assertForm()
        const notes = await openGroupNotesData(group)
        return createGroupNotesFlow(scope, notes, handle)
      },
    })

  // The two servers are made anew for each window, and the window's id goes to the panel alone,
  // which needs it for its pictures.
  return ({ id }) => ({
    'group-info': createGroupInfoServer(id),
    'group-notes': createGroupNotesServer(),
  })
}
