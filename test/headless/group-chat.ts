/*
 * Lets a test use a group's chat through the bridge clients, with commands going in and snapshots
 * coming out. Reading is layered: `find` searches `rows`, which takes the messages out of a fresh
 * `view`, and `shows` repeats `find` until the text is there. Answers that are not ok while
 * opening or reading become thrown errors, whereas `run` hands its answer back to the test.
 */
import type { ThreadCommand } from '../../src/bridge/chat/index.ts'
import { unpackThread } from '../../src/bridge/chat/index.ts'
import type {
  GroupCommand,
  GroupThreadEntry,
  GroupThreadSnapshot,
} from '../../src/bridge/groups/index.ts'
import { eventually } from './chats.ts'
import type { Member } from './groups.ts'

export type GroupMessage = Extract<GroupThreadEntry, { kind: 'message' }>

/**
 * Shared by all the groups opened through this module, so no two commands get the same default
 * number.
 */
let requests = 0

/**
 * A missing account or conversation becomes an empty string here instead of an error.
 */
export function scopeOf({ desk, conversation }: Member) {
  const { account, generation } = desk.session()
  return {
    session: { account: account ?? '', generation },
    conversationId: conversation()?.id ?? '',
  }
}

export type GroupChat = Awaited<ReturnType<typeof openGroup>>

/** The group's chat as the page drives it. */
export async function openGroup(member: Member) {
  const { groups, management } = member.desk.groupClients
  const scope = scopeOf(member)
  const opened = await groups.chat(scope)
  if (!opened.ok) throw new Error(opened.error.code)
  // The unpacked members come last, so they win over those of the same name in the opened value.
  const thread = { ...opened.value, ...unpackThread<GroupThreadSnapshot>(opened.value) }
  const run = (command: ThreadCommand | GroupCommand) =>
    thread.execute({ requestId: `group request ${requests++}`, command })

  async function view() {
    const answer = await thread.getSnapshot()
    if (answer.ok) return answer.value.data
    throw new Error(answer.error.code)
  }
  async function rows(): Promise<readonly GroupMessage[]> {
    const { messages } = await view()
    // Messages that are not ready yet count as none. `find` then throws, which is what makes
    // `shows` try again.
    const all = messages.status === 'ready' ? messages.value : []
    return all.filter((row): row is GroupMessage => row.kind === 'message')
  }
  async function find(text: string): Promise<GroupMessage> {
    const all = await rows()
    // The text has to match in full, and of several equal ones the first in the list is taken.
    const row = all.find(({ message: { body } }) => body.kind === 'text' && body.text === text)
    if (row) return row
    throw new Error(`nobody has written ${text}`)
  }

  return {
    scope,
    thread,
    run,
    view,
    rows,
    find,
    mentions: () => management.mentions(scope),
    media: () => management.media(scope),
    shows: (text: string) => eventually(() => find(text)),
    async write(text: string) {
      // The composer must hold the text before it is submitted, so the first command is awaited.
      // Only the answer to the second is returned.
      await run({ action: 'set-text', text })
      return run({ action: 'submit-composer' })
    },
  }
}
