import type {
  GroupMembersCommand,
  GroupModeration,
  RosterRow,
} from '../../../bridge/groups/index.ts'
import { createPagedSearch, createStore, openFlow } from '../../state/index.ts'
import { type MembersPorts, membersFlow } from './members-ports.ts'

export type MuteDuration = Extract<GroupMembersCommand, { action: 'mute-members' }>['duration']

const USUAL: MuteDuration = '12h'

export interface ModerationView {
  /** Missing until it is known, and for whoever may not mute anybody. */
  readonly moderation?: GroupModeration
  /** A command is under way, so that nothing else can be done. */
  readonly busy: boolean
  readonly failed: boolean
  /** Somebody is looked for. */
  readonly picking: boolean
  /** Who was chosen, and is about to be muted. */
  readonly member?: RosterRow
  readonly duration: MuteDuration
}

/** What becomes of it is told by a later state, not by the answer. */
const isTracked = ({ action }: GroupMembersCommand): boolean =>
  ['unmute-all', 'confirm-mute-all', 'unmute', 'mute-members'].includes(action)

export type Moderation = ReturnType<typeof createModeration>

/** Who may write in a group. Its owner decides that, one thing at a time. */
export function createModeration(ports: Omit<MembersPorts, 'onError'>) {
  const view = createStore<ModerationView>({
    busy: false,
    failed: false,
    picking: false,
    duration: USUAL,
  })
  /** Of the command that is under way. */
  let request: string | undefined

  function finish(outcome: Partial<ModerationView>): void {
    request = undefined
    view.update({ busy: false, ...outcome })
  }

  function fail(event: string, code: string): void {
    console.warn(`[group-moderation] ${event}`, { code })
    finish({ failed: true })
  }

  const flow = openFlow({
    ...membersFlow({ ...ports, onError() {} }),
    receive({ moderation, operations }) {
      view.update({ moderation: moderation ?? undefined })
      const operation = request === undefined ? undefined : operations[request]
      if (operation?.status === 'failed') fail('operation_failed', operation.error.code)
      if (operation?.status === 'succeeded') finish({ picking: false, member: undefined })
    },
    refused: (code) => fail('command_failed', code),
    ended(code) {
      if (code) console.warn('[group-moderation] unavailable', { code })
      finish({ moderation: undefined })
    },
  })

  const search = createPagedSearch<RosterRow>((input) =>
    flow.ask((handle) => handle.muteCandidates(input)),
  )

  async function send(command: GroupMembersCommand): Promise<void> {
    if (view.get().busy) return
    const id = crypto.randomUUID()
    request = id
    view.update({ busy: true, failed: false })
    const isAccepted = await flow.send(command, id)
    if (isAccepted && !isTracked(command) && request === id) finish({})
  }

  return {
    view,
    search,

    setMuteAll: (value: boolean) =>
      void send({ action: value ? 'request-mute-all' : 'unmute-all' }),
    confirmMuteAll: () => void send({ action: 'confirm-mute-all' }),
    cancelMuteAll: () => void send({ action: 'cancel-mute-all' }),
    unmute: (memberKey: string) => void send({ action: 'unmute', memberKey }),
    refresh: () => void send({ action: 'refresh' }),

    openPicker(): void {
      view.update({ picking: true, failed: false })
      void search.search('')
    },
    closePicker(): void {
      view.update({ picking: false })
      search.clear()
    },
    choose: (member: RosterRow) => view.update({ member, duration: USUAL, failed: false }),
    forgetMember: () => view.update({ member: undefined }),

    mute(duration: MuteDuration): void {
      const { member, busy } = view.get()
      if (!member || busy) return
      view.update({ duration })
      void send({ action: 'mute-members', memberKeys: [member.key], duration })
    },

    close: flow.close,
  }
}
