import type { AppCore } from '@quorl/app-core/api'
import { frameInviteCard } from '@quorl/app-core/domains/message'
import type { ChatScope } from '../../../../bridge/chat/index.ts'
import {
  type GroupInviteCommand,
  parseGroupInviteRequest,
  parseGroupJoinRequest,
} from '../../../../bridge/groups/index.ts'
import { type FindData, requireData } from '../../../account/data/index.ts'
import type { DesktopOwner } from '../../../account/owner/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import {
  createFormServer,
  type DesktopWindow,
  type FormRequest,
  type WindowFeature,
} from '../../../ipc/index.ts'
import { createCardShare, saveQrPng } from '../../cards/index.ts'
import { createGroupInfoData } from '../info/index.ts'
import { createGroupInviteFlow, type GroupInviteFlow } from './invite-flow.ts'
import { createGroupJoinData } from './join-data.ts'
import { createGroupJoinFlow } from './join-flow.ts'

export interface GroupInvitesPorts {
  readonly owner: DesktopOwner<AppCore>
  readonly findData: FindData
  /** The own id of a message that the window shows. */
  resolveMessage(window: DesktopWindow, scope: ChatScope, messageId: string): string
  /** Asks the user for a place. Null when cancelled. */
  chooseFile(windowId: number, name: string): Promise<string | null>
}

type InviteInput = Extract<ReturnType<typeof parseGroupInviteRequest>, { op: 'open' }>['input']

function parseInvite(raw: unknown): FormRequest<InviteInput, GroupInviteCommand, GroupInviteFlow> {
  const request = parseGroupInviteRequest(raw)
  if (request.op !== 'targets') return request
  const { handle, input } = request
  return { op: 'run', handle, run: (flow) => flow.targets(input) }
}

/** How groups are joined, and how others are invited into them. */
export function createGroupInvitesFeature(ports: GroupInvitesPorts): WindowFeature {
  const { owner, findData, resolveMessage, chooseFile } = ports

  const accountOf = (session: InviteInput['session']) =>
    owner.readLocal(session, (core) => ({ core, data: requireData(findData, core, session) }))

  const createGroupJoinServer = (window: DesktopWindow) =>
    createFormServer({
      owner,
      parse: parseGroupJoinRequest,
      fallbackCode: 'ERR_GROUP_JOIN_LOAD',
      open({ session, source }, handle) {
        const { conversationId } = source
        const data = createGroupJoinData({
          ...accountOf(session),
          conversationId,
          messageId: resolveMessage(window, { session, conversationId }, source.messageId),
          assertLive: handle.assertForm,
        })
        return createGroupJoinFlow({
          session,
          handle,
          data: {
            ...data,
            read: () => owner.use(session, data.read),
            join: () => owner.use(session, data.join),
            apply: (message) => owner.use(session, () => data.apply(message)),
            admitted: () => owner.use(session, data.admitted),
          },
        })
      },
    })

  const createGroupInviteServer = (windowId: number) =>
    createFormServer({
      owner,
      parse: parseInvite,
      fallbackCode: 'ERR_GROUP_INVITE_LOAD',
      open({ session, conversationId }, handle) {
        const { core, data } = accountOf(session)
        const info = createGroupInfoData(core, data)(conversationId, () =>
          owner.assertSession(session),
        )
        const groupId = core.messages.getConversation(conversationId)?.groupId
        if (!groupId) throw new DesktopSessionError('ERR_GROUP_NOT_FOUND')
        const { invites } = data.groups.services
        return createGroupInviteFlow({
          session,
          handle,
          groupId,
          info: {
            ...info,
            checkInviteMembership: () => owner.use(session, info.checkInviteMembership),
          },
          invites: {
            ...invites,
            loadGroupInvite: (...request) =>
              owner.use(session, () => invites.loadGroupInvite(...request)),
            regenerateGroupInvite: (...request) =>
              owner.use(session, () => invites.regenerateGroupInvite(...request)),
            saveGroupInviteExpiry: (...change) =>
              owner.use(session, () => invites.saveGroupInviteExpiry(...change)),
          },
          openCards: (events) => createCardShare({ core, data, ...events }, frameInviteCard),
          saveQr: (payload, assertSession) =>
            saveQrPng({
              name: 'group-invite.png',
              payload,
              assertSession,
              chooseFile: (name) => chooseFile(windowId, name),
            }),
          serverTimeNow: data.serverTimeNow,
        })
      },
    })

  return (window) => ({
    'group-join': createGroupJoinServer(window),
    'group-invite': createGroupInviteServer(window.id),
  })
}
