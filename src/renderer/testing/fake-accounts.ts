/*
 * Plays the accounts part of the bridge with three rows held in one `fakeQuery`. `execute` notes a
 * command, refuses it if `refused` has a code for its action, and otherwise lets `run` move the
 * dialog. No command touches the rows: a switch, removal or sign-out stays 'working' until a test
 * publishes the outcome with `change`.
 */
import type {
  AccountRow,
  AccountsClient,
  AccountsCommand,
  AccountsData,
} from '../../bridge/accounts/index.ts'
import type { DesktopSession, ErrorCode } from '../../bridge/index.ts'
import { chosenPicture } from './fake-pictures.ts'
import { fakeQuery } from './fake-query.ts'

/** Only the first is signed in. */
const PEOPLE = [
  { title: '李雷', username: 'lilei88' },
  { title: '@lilei_at_work', username: 'lilei_at_work' },
  { title: '一个名字长得在哪里都放不下的人，真的非常非常长' },
] as const

const accountRow = (person: (typeof PEOPLE)[number], index: number): AccountRow => {
  // Sixteen pairs make 32 characters: the first account gets '1a1a…1a', shortened to '1a1…a1a'.
  const did = `${index + 1}a`.repeat(16)
  const picture = chosenPicture({ kind: 'builtin', id: `${index}-0` })
  return {
    id: `account-${index}`,
    did,
    shortDid: `${did.slice(0, 3)}…${did.slice(-3)}`,
    current: index === 0,
    avatarUrl: picture.kind === 'default' ? '' : picture.displayUrl,
    ...person,
  }
}

/** The saved accounts. What is asked for begins, and a test says what becomes of it. */
export function fakeAccounts(session: DesktopSession, logins: AccountsClient['addIdentity']) {
  const query = fakeQuery<AccountsData>(session, {
    identities: { status: 'ready', value: PEOPLE.map(accountRow) },
    dialog: { kind: 'none' },
  })
  const commands: { readonly command: AccountsCommand; readonly requestId: string }[] = []
  const refused = new Map<AccountsCommand['action'], ErrorCode>()
  /** Whom the user signs in to again. */
  const targets: (string | undefined)[] = []

  // Merges at the top level only, so a new `dialog` replaces the old one whole.
  const change = (changes: Partial<AccountsData>) => query.publish({ ...query.get(), ...changes })

  function run(command: AccountsCommand): void {
    const { dialog } = query.get()
    switch (command.action) {
      case 'switch':
        // The action and its other fields become part of the dialog; `kind` comes last so that the
        // spread can't override it.
        change({ dialog: { ...command, kind: 'working' } })
        break
      case 'request-remove':
        change({ dialog: { kind: 'confirm-remove', identityId: command.identityId } })
        break
      case 'request-sign-out':
        // 'account-0' is the row that `accountRow` marks as current.
        change({ dialog: { kind: 'working', action: 'sign-out', identityId: 'account-0' } })
        break
      case 'confirm':
        // Counts only after 'request-remove'. In another state the dialog stays, yet `execute`
        // still answers 'accepted'.
        if (dialog.kind !== 'confirm-remove') break
        change({ dialog: { ...dialog, kind: 'working', action: 'remove' } })
        break
      case 'cancel':
        change({ dialog: { kind: 'none' } })
    }
  }

  const open = (_: DesktopSession, target?: string): AccountsClient => {
    if (target !== undefined) targets.push(target)
    return {
      capability: { available: true },
      getSnapshot: query.getSnapshot,
      subscribe: query.subscribe,
      async execute({ command, requestId }) {
        // Noted before the refusal, so tests also see commands that were turned down.
        commands.push({ command, requestId })
        const code = refused.get(command.action)
        if (code) return { ok: false, error: { code } }
        run(command)
        return { ok: true, value: { outcome: 'accepted', requestId } }
      },
      addIdentity: logins,
    }
  }
  return { open, query, change, commands, refused, targets }
}
