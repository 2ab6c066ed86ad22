import type { GroupCreateScope, GroupInfoScope } from '../../../bridge/groups/index.ts'
import type { AvatarFlow, FormAvatars } from '../../account/avatars/index.ts'
import type { GroupCreationPort, GroupInfoData } from '../../account/groups/index.ts'
import type { DesktopOwner, OwnedCore } from '../../account/owner/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'

export interface GroupCreateResources {
  /** The same for every attempt, so that none makes a second group. */
  readonly groupId: string
  readonly avatars: AvatarFlow
  readonly data: Pick<GroupCreationPort, 'contacts' | 'watchContacts'> & {
    create: GroupCreationPort['submit']
  }
}

export interface GroupInfoResources {
  readonly avatars: AvatarFlow
  readonly data: Pick<GroupInfoData, 'profile' | 'refresh' | 'save' | 'setMuted' | 'subscribe'>
}

export interface GroupFormPorts<Core extends OwnedCore> {
  readonly owner: Pick<DesktopOwner<Core>, 'readLocal' | 'use'>
  readonly avatars: Pick<FormAvatars, 'groupAvatars'>
  creationOf(core: Core): GroupCreationPort | undefined
  infoOf(
    core: Core,
  ): ((conversationId: string, assertForm: () => void) => GroupInfoData) | undefined
}

function given<T>(port: T | undefined): T {
  if (port === undefined) throw new DesktopSessionError('ERR_CAPABILITY_UNAVAILABLE')
  return port
}

/**
 * What the forms of a group work on. It is read while the form is open; whatever waits for the network
 * has its turn with the account, and does not begin once the form is closed.
 */
export function groupFormFactories<Core extends OwnedCore>(ports: GroupFormPorts<Core>) {
  const { owner, avatars, creationOf, infoOf } = ports

  const inTurn =
    (session: GroupInfoScope['session'], assertForm: () => void) =>
    <A extends unknown[], T>(work: (...input: A) => Promise<T>) =>
    (...input: A): Promise<T> =>
      owner.use(session, async () => {
        assertForm()
        return work(...input)
      })

  return {
    create(
      windowId: number,
      { session }: GroupCreateScope,
      assertForm: () => void,
    ): GroupCreateResources {
      const port = given(owner.readLocal(session, creationOf))
      const queued = inTurn(session, assertForm)
      return {
        groupId: port.newGroupId(),
        avatars: avatars.groupAvatars(windowId, session, assertForm),
        data: {
          contacts: queued(port.contacts),
          create: queued(port.submit),
          watchContacts(listener) {
            assertForm()
            return port.watchContacts(listener)
          },
        },
      }
    },

    info(
      windowId: number,
      { session, conversationId }: GroupInfoScope,
      assertForm: () => void,
    ): GroupInfoResources {
      const port = given(owner.readLocal(session, infoOf))(conversationId, assertForm)
      const queued = inTurn(session, assertForm)
      return {
        avatars: avatars.groupAvatars(windowId, session, assertForm),
        data: {
          profile() {
            assertForm()
            return port.profile()
          },
          subscribe(listener) {
            assertForm()
            return port.subscribe(listener)
          },
          async refresh() {
            assertForm()
            await port.refresh()
            assertForm()
          },
          save: queued(port.save),
          setMuted: queued(port.setMuted),
        },
      }
    },
  }
}
