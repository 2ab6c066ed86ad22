/*
 * Simulates the member page of a group in its two views: the roster with moderation, or the list
 * of join requests. `open` builds a new query for the view, and `execute` logs each command, asks
 * `refuse`, and lets `run` publish the change. Candidate searches are answered from constant lists
 * and bypass both the log and the snapshot. Removals and the exit stop at a confirming or running
 * state, from which a test continues with `change` or `emit`.
 */
import { shellAsset } from '@quorl/ui-shared/assets'
import type {
  ContactCandidate,
  GroupManagementClient,
  GroupMembersCommand,
  GroupMembersSnapshot,
  JoinRequestRow,
  RosterRow,
} from '../../bridge/groups/index.ts'
import type { DesktopSession, ErrorCode } from '../../bridge/index.ts'
import { fakeQuery } from './fake-query.ts'

const LONG = '一个名字长得在哪里都放不下的人，真的非常非常长，长得连两行也不够'
const PICTURE = shellAsset('groupInfoAvatar').src
const HOUR = 3_600_000

/**
 * The key derives from the name, so names in the roster must be unique for lookups by key to find
 * the right row.
 */
const member = (name: string, more: Partial<RosterRow> = {}): RosterRow => ({
  key: `key of ${name}`,
  role: 'member',
  self: false,
  name,
  avatarUrl: PICTURE,
  ...more,
})

/**
 * Thirty-seven rows: the owner, who is the account itself, one member muted for good, one muted
 * for an hour from module load, one with a very long name, and 33 plain ones to fill a long list.
 */
const ROSTER: readonly RosterRow[] = [
  member('韩梅梅', { role: 'owner', self: true }),
  member('李雷', { mute: { permanent: true } }),
  member('Åsa Lindqvist', { mute: { until: Date.now() + HOUR } }),
  member(LONG),
  ...Array.from({ length: 33 }, (_, index) => member(`Person ${index + 1}`)),
]

/**
 * The first contact, who is also in the roster, cannot be selected; the other three can.
 */
const CONTACTS: readonly ContactCandidate[] = ['李雷', 'Tom', 'Jerry', LONG].map((name, index) => ({
  id: `contact ${name}`,
  name,
  subtitle: `@user${index}`,
  did: `did:vq:${String(index).padStart(32, '0')}`,
  avatarUrl: PICTURE,
  selectable: index > 0,
}))

/**
 * The requests date from 0, 30 and 60 hours before the module loaded. Their messages cover an
 * ordinary text, a very long one and one of blank space.
 */
const REQUESTS: readonly JoinRequestRow[] = [
  { name: 'Tom', message: '我是李雷的同事，上周末一起爬过山。' },
  { name: LONG, message: LONG.repeat(3) },
  { name: 'Jerry', message: ' ' },
].map((row, index) => ({
  id: `request ${index}`,
  appliedAt: Date.now() - index * 30 * HOUR,
  avatarUrl: PICTURE,
  ...row,
}))

/**
 * Ignores case, and an empty query matches everything.
 */
const isIn = (text: string, query: string) => text.toLowerCase().includes(query.toLowerCase())

/** The members of a group that the account owns, and those who want to join. */
export function fakeGroupMembers(session: DesktopSession) {
  const commands: GroupMembersCommand[] = []
  // Lets `view` and `change` work before `open` is called, which then replaces this query.
  let query = openQuery()

  // Fills one view and sets the other's parts to null: with "requests" there is no roster or
  // moderation, without it no requests. The moderation count comes from the roster rows that have
  // a `mute`, which makes two.
  function openQuery(view?: 'requests', kind: GroupMembersSnapshot['kind'] = 'group') {
    const muted = ROSTER.filter(({ mute }) => mute)
    return fakeQuery<GroupMembersSnapshot>(session, {
      kind,
      role: 'owner',
      query: '',
      roster: view ? null : { status: 'ready', value: { items: ROSTER, total: ROSTER.length } },
      removal: { status: 'closed' },
      requests: view ? { status: 'ready', value: REQUESTS } : null,
      requestOperations: {},
      batch: { status: 'idle' },
      moderation: view
        ? null
        : {
            muteAll: false,
            confirmingMuteAll: false,
            status: { kind: 'members', count: muted.length },
            muted: { status: 'ready', value: muted },
          },
      exit: { kind: 'dissolve', status: 'idle' },
      operations: {},
    })
  }

  const fake = {
    /** What the page has asked for, in this order. */
    commands,
    lastRequestId: '',
    /** Gives the code with which a command is refused. */
    refuse: (_: GroupMembersCommand): ErrorCode | undefined => undefined,
    view: () => query.get(),
    change: (changes: Partial<GroupMembersSnapshot>) =>
      query.publish({ ...query.get(), ...changes }),
    emit: (change: Parameters<typeof query.emit>[0]) => query.emit(change),
  }

  // `query` is the one from the latest `open`, so commands and the test's own `change` calls build
  // on the same snapshot.
  function run(command: GroupMembersCommand): void {
    const { moderation, exit } = query.get()
    switch (command.action) {
      case 'set-query': {
        const items = ROSTER.filter(({ name }) => isIn(name, command.query))
        // The total stays that of the whole group while the items shrink: "person 1" leaves 11
        // items (1 and 10 to 19) of 37.
        const roster = { status: 'ready', value: { items, total: ROSTER.length } } as const
        fake.change({ query: command.query, roster })
        break
      }
      case 'request-remove': {
        // An unknown key still opens the confirmation, with an empty label.
        const { name = '' } = ROSTER.find(({ key }) => key === command.memberKey) ?? {}
        const target = { key: command.memberKey, label: name }
        fake.change({ removal: { status: 'confirming', target } })
        break
      }
      case 'request-remove-author': {
        // The sender's key is not looked up in the roster; the label is a fixed text.
        const target = { key: command.senderKey, label: 'k3f7a' }
        fake.change({ removal: { status: 'confirming', target } })
        break
      }
      case 'cancel-remove':
        fake.change({ removal: { status: 'closed' } })
        break
      case 'request-mute-all':
      case 'cancel-mute-all': {
        const confirmingMuteAll = command.action === 'request-mute-all'
        // The `&&` keeps moderation null in the requests view, where there is nothing to confirm.
        fake.change({ moderation: moderation && { ...moderation, confirmingMuteAll } })
        break
      }
      case 'confirm-mute-all': {
        // Turns muting on and closes the confirmation in one publish, so no snapshot shows both;
        // the list of muted members stays.
        const muteAll = { muteAll: true, confirmingMuteAll: false }
        fake.change({ moderation: moderation && { ...moderation, ...muteAll } })
        break
      }
      case 'request-exit':
        fake.change({ exit: { kind: exit.kind, status: 'confirming' } })
        break
      case 'confirm-exit':
        // Remains running until a test publishes the end.
        fake.change({ exit: { kind: exit.kind, status: 'running' } })
        break
      default:
    }
  }

  const open: GroupManagementClient['members'] = async (scope) => {
    // Conversation 5 opens as a privacy group, any other as a plain one. Building a new query
    // means that each opening starts from the constants, without earlier searches or dialogs.
    query = openQuery(scope.view, scope.conversationId === '5' ? 'privacy' : 'group')
    const opened = query
    return {
      ok: true,
      value: {
        scope,
        getSnapshot: opened.getSnapshot,
        subscribe: opened.subscribe,
        async execute({ requestId, command }) {
          commands.push(command)
          // Set even for a refused command, so a test can refer to the request in what it
          // publishes next.
          fake.lastRequestId = requestId
          const code = fake.refuse(command)
          if (code) return { ok: false, error: { code } }
          run(command)
          return { ok: true, value: { outcome: 'accepted', requestId } }
        },
        // This `query` is the search text and hides the outer variable of the same name.
        async addCandidates({ query }) {
          const items = CONTACTS.filter(({ name }) => isIn(name, query))
          return { ok: true, value: { items, nextCursor: null } }
        },
        async muteCandidates({ query }) {
          // Leaves out the account itself and those already muted, so an empty search gives 34 of
          // the 37 rows. Presence is added here because the roster rows have none.
          const items = ROSTER.filter(
            ({ self, mute, name }) => !self && !mute && isIn(name, query),
          ).map((row): RosterRow => ({ ...row, presence: { kind: 'seen', bucket: 'recent' } }))
          return { ok: true, value: { items, nextCursor: null } }
        },
        close() {},
      },
    }
  }
  return Object.assign(fake, { open })
}
