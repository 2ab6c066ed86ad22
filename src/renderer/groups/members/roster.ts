import type { GroupMembersCommand, GroupMembersSnapshot } from '../../../bridge/groups/index.ts'
import { createStore, openFlow } from '../../state/index.ts'
import { type MembersPorts, membersFlow } from './members-ports.ts'

export interface RosterPorts extends MembersPorts {
  /** For the owner of a privacy group: names the author who is to be removed. */
  readonly senderKey?: string
  onClose(): void
}

export type Roster = ReturnType<typeof createRoster>

/**
 * Who is in a group, with the removal of members. In a privacy group there is no list: the owner comes
 * from a message, whose author is removed.
 */
export function createRoster(ports: RosterPorts) {
  const { senderKey, onClose, onError } = ports
  /** `attempt` makes a confirmation usable again whose answer was a refusal. */
  const view = createStore({ attempt: 0, isAuthorChosen: false })
  let wasAsked = false

  const fits = ({ kind, role }: GroupMembersSnapshot): boolean =>
    senderKey === undefined ? kind === 'group' : kind === 'privacy' && role === 'owner'

  const flow = openFlow({
    ...membersFlow(ports),
    receive(data) {
      if (!fits(data)) return onClose()
      if (data.removal.status !== 'closed') wasAsked = true
      else if (wasAsked && senderKey !== undefined) onClose()
    },
    refused(code, { action }) {
      if (action === 'confirm-remove') view.update({ attempt: view.get().attempt + 1 })
      if (action === 'request-remove-author') view.update({ isAuthorChosen: false })
      onError(code)
    },
    ended(code) {
      if (code) onError(code)
      onClose()
    },
  })

  const send = (command: GroupMembersCommand) => void flow.send(command)

  return {
    view,
    members: flow.view,

    /** The same text again reads anew what could not be read. */
    search(query: string): void {
      if (flow.view.get().data?.roster?.status === 'failed') send({ action: 'refresh' })
      send({ action: 'set-query', query })
    },

    askToRemove: (memberKey: string) => send({ action: 'request-remove', memberKey }),
    askToRemoveAuthor(): void {
      if (senderKey === undefined) return
      view.update({ isAuthorChosen: true })
      send({ action: 'request-remove-author', senderKey })
    },
    confirmRemoval: () => send({ action: 'confirm-remove' }),
    cancelRemoval: () => send({ action: 'cancel-remove' }),

    close: flow.close,
  }
}
