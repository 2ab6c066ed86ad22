import type { GroupCreateScope, GroupInfoScope } from '../../../bridge/groups/index.ts'
import type { AvatarFlow, FormAvatars } from '../../account/avatars/index.ts'
import type { GroupCreationPort, GroupInfoData, OpenGroupInfo } from '../../account/groups/index.ts'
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
  readonly owner: Pick<DesktopOwner<Core>, 'assertSession' | 'readLocal' | 'use'>
  readonly avatars: Pick<FormAvatars, 'groupAvatars'>
  creationOf(core: Core): GroupCreationPort | undefined
  infoOf(core: Core): OpenGroupInfo | undefined
}

function given<T>(port: T | undefined): T {
  if (port === undefined) throw new DesktopSessionError('ERR_CAPABILITY_UNAVAILABLE')
  return port
}

/** What the forms of a group work on. What waits for the network has its turn with the account. */
export function groupFormFactories<Core extends OwnedCore>(ports: GroupFormPorts<Core>) {
  const { owner, avatars, creationOf, infoOf } = ports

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
          contacts: (query) => whileOpen(() => port.contacts(query)),
          create: (input) => whileOpen(() => port.submit(input)),
          watchContacts: port.watchContacts,
        },
      }
    },

    /** What was changed is saved although the form is closed meanwhile. */
    info(
      windowId: number,
      { session, conversationId }: GroupInfoScope,
      assertForm: () => void,
    ): GroupInfoResources {
      const open = given(owner.readLocal(session, infoOf))
      const port = open(conversationId, () => owner.assertSession(session))
      return {
        avatars: avatars.groupAvatars(windowId, session, assertForm),
        data: {
          ...port,
          save: (fields) => owner.use(session, () => port.save(fields)),
          setMuted: (value) => owner.use(session, () => port.setMuted(value)),
        },
      }
    },
  }
}
