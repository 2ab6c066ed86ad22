/*
 * Serves the member forms of each window over the account data of their session. A request is
 * parsed, a form opens once the account's groups are ready, and its flow works on member data
 * whose writes take turns through the owner. Member data is made once per account and shared by
 * its windows, while each window has its own server. Those servers are kept so that member
 * profiles can be resolved through the forms that are open.
 */
import type { AppCore } from '@quorl/app-core/api'
import type { ChatScope } from '../../../../bridge/chat/index.ts'
import {
  type GroupMembersCommand,
  type GroupMembersScope,
  parseGroupMembersRequest,
} from '../../../../bridge/groups/index.ts'
import { type DesktopSession, sameSession } from '../../../../bridge/index.ts'
import { type AccountData, type FindData, requireData } from '../../../account/data/index.ts'
import type { DesktopOwner } from '../../../account/owner/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import {
  createFormServer,
  type DesktopWindow,
  type FormRequest,
  type WindowFeature,
} from '../../../ipc/index.ts'
import type { GroupPeople } from '../../contacts/index.ts'
import { createGroupInfoData } from '../info/index.ts'
import { createPickerContacts } from '../picker-contacts.ts'
import { createGroupMembersData, type GroupMembersData } from './members-data.ts'
import { createGroupMembersFlow } from './members-flow.ts'

export interface GroupMembersPorts {
  readonly owner: DesktopOwner<AppCore>
  readonly findData: FindData
  /** Whose key an author has in the window's open chat: "self", or the key. In privacy groups only. */
  resolveSender(window: DesktopWindow, scope: ChatScope, senderKey: string): string | undefined
}

type Flow = ReturnType<typeof createGroupMembersFlow>

function parse(raw: unknown): FormRequest<GroupMembersScope, GroupMembersCommand, Flow> {
  const request = parseGroupMembersRequest(raw)
  // The two searches give back a page, so they become work to run on the flow. With op
  // "muteCandidates", for instance, `run` calls `flow.muteCandidates(input)`. Other requests pass
  // unchanged.
  if (request.op !== 'addCandidates' && request.op !== 'muteCandidates') return request
  const { op, handle, input } = request
  return { op: 'run', handle, run: (flow) => flow[op](input) }
}

/** Whoever leaves the account waits for what is being written, and no other write comes between. */
function writingInTurn(
  data: GroupMembersData,
  inTurn: (work: () => Promise<void>) => Promise<void>,
): GroupMembersData {
  // Whatever is not named below passes straight through, reads included. A new write has to be
  // listed here too, or it would run outside its turn.
  return {
    ...data,
    remove: (key) => inTurn(() => data.remove(key)),
    decide: (id, decision) => inTurn(() => data.decide(id, decision)),
    setMuteAll: (value) => inTurn(() => data.setMuteAll(value)),
    mute: (did, duration) => inTurn(() => data.mute(did, duration)),
    unmute: (did) => inTurn(() => data.unmute(did)),
    add: (ids) => inTurn(() => data.add(ids)),
    exit: (kind) => inTurn(() => data.exit(kind)),
  }
}

/** Who is in a group, as its windows show and manage them. */
export function createGroupMembersFeature({ owner, findData, resolveSender }: GroupMembersPorts) {
  // Windows of the same account must get the same member data, because it holds the join request
  // views that are told of each other's decisions. The weak key lets an entry go with its account.
  const accounts = new WeakMap<AccountData, ReturnType<typeof createGroupMembersData>>()

  // Looks the data up by session on each call, so that an account whose data was made anew also
  // gets new member data.
  function accountOf(session: DesktopSession) {
    return owner.readLocal(session, (core) => {
      const data = requireData(findData, core, session)
      const { groups } = data
      const openMembers =
        accounts.get(data) ??
        createGroupMembersData({
          core,
          data,
          openInfo: createGroupInfoData(core, data),
          contacts: createPickerContacts(data).find,
        })
      accounts.set(data, openMembers)
      return { data, groups, openMembers }
    })
  }

  const createGroupMembersServer = (window: DesktopWindow) =>
    createFormServer({
      owner,
      parse,
      fallbackCode: 'ERR_GROUP_MEMBERS_LOAD',
      async open(scope: GroupMembersScope, handle) {
        const { session, conversationId } = scope
        const { data, groups, openMembers } = accountOf(session)
        await groups.ready()
        // The form may have been closed while the groups were getting ready.
        handle.assertForm()
        const members = openMembers({
          conversationId,
          assertLive: handle.assertForm,
          // Resolved at each call and not once at opening, as the window may show another chat by
          // then.
          fromSender: (key) => resolveSender(window, { session, conversationId }, key),
        })
        const inTurn = (work: () => Promise<void>) => owner.use(session, work)
        return createGroupMembersFlow({
          scope,
          data: writingInTurn(members, inTurn),
          handle,
          serverTimeNow: data.serverTimeNow,
        })
      },
    })

  const servers = new WeakMap<DesktopWindow, ReturnType<typeof createGroupMembersServer>>()

  const feature: WindowFeature = (window) => {
    const server = createGroupMembersServer(window)
    // Kept for `resolveMember` below, which gives undefined for a window that has no server yet.
    servers.set(window, server)
    return { 'group-members': server }
  }

  return {
    feature,

    /** For the profiles of members. */
    people: (window: DesktopWindow, session: DesktopSession): GroupPeople => ({
      // Returns quietly when the group may be used. Until the list of groups is ready the answer
      // is busy, since a missing record proves nothing yet; after that a missing, dissolved or
      // exited group is forbidden.
      requireGroup(groupId) {
        const { groups, info } = accountOf(session).groups.services
        if (!groups.isMyGroupsReady()) throw new DesktopSessionError('ERR_BUSY')
        const record = groups.getMyGroup(groupId)
        if (record && !groups.isGroupDissolved(groupId) && !info.hasExited(record)) return
        throw new DesktopSessionError('ERR_FORBIDDEN')
      },
      resolveMember: (conversationId, memberKey) =>
        servers.get(window)?.findInOpenForms((scope, flow) => {
          // A window can have forms open for several groups, so both the conversation and the
          // session must match before a key is looked up.
          const isHere =
            scope.conversationId === conversationId && sameSession(scope.session, session)
          return isHere ? flow.resolveMember(memberKey) : undefined
        }),
    }),
  }
}
