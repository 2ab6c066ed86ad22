/*
 * Gives a window its server for the form that makes groups. Opening a form reads the account's
 * data for the session and builds a flow over it, with avatars bound to the same window and
 * session. The flow gets that data unchanged except for submit, which is wrapped to run under the
 * account's owner.
 */
import type { AppCore } from '@quorl/app-core/api'
import { parseGroupCreateRequest } from '../../../../bridge/groups/index.ts'
import type { FormAvatars } from '../../../account/avatars/index.ts'
import { type FindData, requireData } from '../../../account/data/index.ts'
import type { DesktopOwner } from '../../../account/owner/index.ts'
import { createFormServer, type WindowFeature } from '../../../ipc/index.ts'
import { createDesktopGroupCreationData } from './creation-data.ts'
import { createGroupCreateFlow } from './group-create-flow.ts'

export interface GroupCreationPorts {
  readonly owner: DesktopOwner<AppCore>
  readonly findData: FindData
  readonly groupAvatars: FormAvatars['groupAvatars']
}

/** The form in which a window makes a group. */
export function createGroupCreationFeature(ports: GroupCreationPorts): WindowFeature {
  const { owner, findData, groupAvatars } = ports

  const createGroupCreateServer = (windowId: number) =>
    createFormServer({
      owner,
      parse: parseGroupCreateRequest,
      fallbackCode: 'ERR_GROUP_CREATE_FAILED',
      open(scope, { assertForm, emit }) {
        const { session } = scope
        const data = owner.readLocal(session, (core) =>
          createDesktopGroupCreationData(core, requireData(findData, core, session)),
        )
        return createGroupCreateFlow({
          scope,
          emit,
          avatars: groupAvatars(windowId, session, assertForm),
          data: {
            ...data,
            // Has to follow the spread, whose submit it replaces. The form is checked inside the
            // callback because a check made before owner.use would miss a cancellation during the
            // wait.
            submit: (input) =>
              owner.use(session, async () => {
                assertForm() // whoever cancelled it while it waited for its turn wants no group
                return data.submit(input)
              }),
          },
        })
      },
    })

  return ({ id }) => ({ 'group-create': createGroupCreateServer(id) })
}
