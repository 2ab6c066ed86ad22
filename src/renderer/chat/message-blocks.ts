import type { ChatMessageView } from '../../bridge/index.ts'

/** Neighbouring messages. React and the engine pass over a block as one, however long the chat is. */
export interface MessageBlock {
  readonly key: number
  readonly messages: readonly ChatMessageView[]
}

/** About one screen of short messages. */
const BLOCK_SIZE = 20

const sameRecords = (a: readonly unknown[], b: readonly unknown[]): boolean =>
  a.length === b.length && a.every((record, index) => record === b[index])

/**
 * A message stays in the block that it was in `before`, so that its row, and with it the reader's
 * place and selection, lives on. A block whose messages did not change is the same record.
 */
export function intoBlocks(
  messages: readonly ChatMessageView[],
  before: readonly MessageBlock[] = [],
): MessageBlock[] {
  const homes = new Map<string, MessageBlock>()
  let lastKey = 0
  for (const block of before) {
    for (const { id } of block.messages) homes.set(id, block)
    lastKey = Math.max(lastKey, block.key)
  }

  const runs: { home?: MessageBlock; members: ChatMessageView[] }[] = []
  const begun = new Set<MessageBlock>()
  for (const message of messages) {
    const home = homes.get(message.id)
    const run = runs.at(-1)
    if (run && (home ? begun.has(home) : run.members.length < BLOCK_SIZE)) {
      run.members.push(message)
      continue
    }
    runs.push({ home, members: [message] })
    if (home) begun.add(home)
  }

  return runs.map(({ home, members }) =>
    home && sameRecords(home.messages, members)
      ? home
      : { key: home?.key ?? ++lastKey, messages: members },
  )
}
