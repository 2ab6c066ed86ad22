/*
 * Stands in for the two invitation clients: the owner's, with link, expiry and forwarding, and the
 * invitee's, with its preview and request to join. Both pass commands through `take`, which logs
 * them and decides between refusal and acceptance. Accepted owner commands go on to `run`, which
 * opens and closes the editors and dialogs. The join state moves when a test publishes to
 * `joining`.
 */
import type {
  GroupInviteCommand,
  GroupInviteSnapshot,
  GroupJoinCommand,
  GroupJoinPreview,
  GroupJoinState,
  GroupManagementClient,
} from '../../bridge/groups/index.ts'
import type { DesktopSession, ErrorCode } from '../../bridge/index.ts'
import { fakeQuery } from './fake-query.ts'

/**
 * Shows the case in which joining needs an application.
 */
const PREVIEW: GroupJoinPreview = {
  kind: 'group',
  name: '周末徒步小分队',
  memberCount: { status: 'ready', value: 12 },
  mode: 'apply',
}

/**
 * An active link with every dialog closed. The group id in the payload is eight characters
 * repeated four times, 32 in all.
 */
const INVITE: GroupInviteSnapshot = {
  kind: 'group',
  role: 'owner',
  name: '周末徒步小分队',
  memberCount: { status: 'ready', value: 12 },
  canManage: true,
  link: {
    status: 'ready',
    value: {
      status: 'active',
      expiry: { kind: 'days', days: 6, expiresAt: new Date(2026, 2, 5, 9, 7).getTime() },
      qrPayload: `quorl://group/${'5f0c1ab2'.repeat(4)}?count=12#3`,
    },
  },
  expiryEditor: { status: 'closed' },
  regenerate: { status: 'idle' },
  saveQr: { status: 'idle' },
  forward: { status: 'closed' },
  serverClockOffsetMs: 0,
}

/** The ways into a made-up group, which the account owns, and into one that it is invited to. */
export function fakeGroupInvites(session: DesktopSession) {
  const commands: (GroupInviteCommand | GroupJoinCommand)[] = []
  const invite = fakeQuery<GroupInviteSnapshot>(session, INVITE)
  const joining = fakeQuery<GroupJoinState>(session, {
    phase: 'preview',
    preview: PREVIEW,
    message: '',
  })

  const fake = {
    /** What the page has asked for, in this order. */
    commands,
    joining,
    /** Gives the code with which a command is refused. */
    refuse: (_: GroupInviteCommand | GroupJoinCommand): ErrorCode | undefined => undefined,
    // A shallow merge, so nested values such as `link` or `expiryEditor` must be given whole.
    change: (changes: Partial<GroupInviteSnapshot>) =>
      invite.publish({ ...invite.get(), ...changes }),
  }

  function run(command: GroupInviteCommand): void {
    const { link, expiryEditor } = invite.get()
    switch (command.action) {
      case 'open-expiry': {
        // An expiry can be edited only on a link that is ready and active; for others the command
        // is accepted but the state stays as it is.
        if (link.status !== 'ready' || link.value.status !== 'active') return
        const { expiry } = link.value
        // Current and draft start out equal, so the page can tell an untouched choice from a
        // changed one.
        fake.change({ expiryEditor: { status: 'editing', current: expiry, draft: expiry } })
        break
      }
      case 'set-expiry-draft': {
        if (expiryEditor.status === 'closed') return
        // Carries `current` over, so the draft can still be compared with the expiry that the link
        // had when the editor opened. A draft sent while the editor is closed is dropped.
        const { current } = expiryEditor
        fake.change({ expiryEditor: { status: 'editing', current, draft: command.expiry } })
        break
      }
      case 'cancel-expiry':
        fake.change({ expiryEditor: { status: 'closed' } })
        break
      case 'request-regenerate':
        fake.change({ regenerate: { status: 'confirming' } })
        break
      case 'cancel-regenerate':
        fake.change({ regenerate: { status: 'idle' } })
        break
      case 'begin-forward':
        fake.change({ forward: { status: 'choosing' } })
        break
      case 'close-forward':
        fake.change({ forward: { status: 'closed' } })
        break
      // Other commands, such as confirming a regeneration, are accepted without a state change;
      // the test supplies what follows with `change`.
      default:
    }
  }

  // Logs before asking `refuse`, so refused commands can be checked too. It touches no query,
  // which lets both clients share it.
  function take(command: GroupInviteCommand | GroupJoinCommand, requestId: string) {
    commands.push(command)
    const code = fake.refuse(command)
    if (code) return { ok: false, error: { code } } as const
    return { ok: true, value: { outcome: 'accepted', requestId } } as const
  }

  const open: Pick<GroupManagementClient, 'invite' | 'join'> = {
    invite: async (scope) => ({
      ok: true,
      value: {
        scope,
        getSnapshot: invite.getSnapshot,
        subscribe: invite.subscribe,
        async execute({ requestId, command }) {
          const answer = take(command, requestId)
          // Runs only after acceptance, so a refused command leaves the invitation unchanged.
          if (answer.ok) run(command)
          return answer
        },
        async targets({ source }) {
          // Only the recent source has targets; others give an empty list, which covers the page's
          // empty state. The name doubles as the id, and the null cursor ends paging. These
          // lookups are not logged.
          const names = source === 'recent' ? ['李雷', '韩梅梅'] : []
          const items = names.map((name) => ({
            id: name,
            name,
            kind: 'direct' as const,
            selectable: true,
          }))
          return { ok: true, value: { items, nextCursor: null } }
        },
        close() {},
      },
    }),

    join: async ({ source }) => ({
      ok: true,
      value: {
        source,
        getSnapshot: joining.getSnapshot,
        subscribe: joining.subscribe,
        // Accepting a join command publishes nothing, so the phase stays at "preview" until the
        // test moves it.
        execute: async ({ requestId, command }) => take(command, requestId),
        close() {},
      },
    }),
  }
  return Object.assign(fake, { open })
}
