import type { GroupThreadEntry, GroupThreadSnapshot } from '../../../bridge/groups/index.ts'
import type { DesktopGlobals, FlowSnapshot, Query } from '../../../bridge/index.ts'
import { type ThreadOpener, type ThreadPage, type ThreadRow, t } from '../../chat/index.ts'

const rows = new WeakMap<GroupThreadEntry, ThreadRow>()
const lists = new WeakMap<readonly GroupThreadEntry[], readonly ThreadRow[]>()

function toRow(row: GroupThreadEntry): ThreadRow {
  if (row.kind === 'system') return { id: row.id, timestamp: row.timestamp, notice: row.text }
  const { kind: _, message, ...people } = row
  const { reply } = message
  if (!reply || reply.available) return { ...message, ...people }
  // Whoever wrote it is not known by what an anonymous answer calls them.
  const author = (people.author.kind === 'member' && reply.author) || t('引用')
  return { ...message, ...people, reply: { ...reply, author, summary: t('原消息不在当前范围') } }
}

/** What did not change is the same record again: the list draws by that. */
function keep<K extends object, V>(known: WeakMap<K, V>, key: K, make: (key: K) => V): V {
  const value = known.get(key) ?? make(key)
  known.set(key, value)
  return value
}

const toRows = (value: readonly GroupThreadEntry[]) =>
  keep(lists, value, () => value.map((row) => keep(rows, row, toRow)))

function toPage(snapshot: FlowSnapshot<GroupThreadSnapshot>): FlowSnapshot<ThreadPage> {
  const { data } = snapshot
  const { messages } = data
  if (messages.status !== 'ready') return { ...snapshot, data: { ...data, messages } }
  const value = toRows(messages.value)
  return { ...snapshot, data: { ...data, messages: { status: 'ready', value } } }
}

const inPages = ({ getSnapshot, subscribe }: Query<GroupThreadSnapshot>): Query<ThreadPage> => ({
  async getSnapshot() {
    const answer = await getSnapshot()
    return answer.ok ? { ok: true, value: toPage(answer.value) } : answer
  },
  subscribe: (listener) =>
    subscribe((change) =>
      listener(
        change.kind === 'snapshot' ? { ...change, snapshot: toPage(change.snapshot) } : change,
      ),
    ),
})

/** Opens groups as any chat is opened. */
export const groupThreads = ({ desktopChat, desktopGroups }: DesktopGlobals): ThreadOpener => ({
  capability: desktopChat.capability,
  async open(scope) {
    const opened = await desktopGroups.chat(scope)
    return opened.ok ? { ok: true, value: { ...opened.value, ...inPages(opened.value) } } : opened
  },
})
