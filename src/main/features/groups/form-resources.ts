import type { GroupCreateScope } from '../../../bridge/groups/index.ts'
import type { AvatarFlow, FormAvatars } from '../../account/avatars/index.ts'
import type { GroupCreationPort } from '../../account/groups/index.ts'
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

export interface GroupFormPorts<Core extends OwnedCore> {
  readonly owner: Pick<DesktopOwner<Core>, 'readLocal' | 'use'>
  readonly avatars: Pick<FormAvatars, 'groupAvatars'>
  creationOf(core: Core): GroupCreationPort | undefined
}

function given<T>(port: T | undefined): T {
  if (port === undefined) throw new DesktopSessionError('ERR_CAPABILITY_UNAVAILABLE')
  return port
}

/** What the forms of a group work on. What waits for the network has its turn with the account. */
export function groupFormFactories<Core extends OwnedCore>(ports: GroupFormPorts<Core>) {
  const { owner, avatars, creationOf } = ports

  return {
    create(
      windowId: number,
      { session }: GroupCreateScope,
      assertForm: () => void,
    ): GroupCreateResources {
      const port = given(owner.readLocal(session, creationOf))
      /** Whoever cancels the form while something else has the account's turn wants no group. */
      const whileOpen = <T>(work: () => Promise<T>): Promise<T> =>
        owner.use(session, async () => {
          assertForm()
          return work()
        })
      return {
        groupId: port.newGroupId(),
        avatars: avatars.groupAvatars(windowId, session, assertForm),
        data: {
          // It may wait long for the network, and nobody who wants the account should wait with it.
          async contacts(query) {
            const found = await port.contacts(query)
            assertForm()
            return found
          },
          create: (input) => whileOpen(() => port.submit(input)),
          watchContacts: port.watchContacts,
        },
      }
    },
  }
}
