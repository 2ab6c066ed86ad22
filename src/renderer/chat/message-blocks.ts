import type { ChatMessageView } from '../../bridge/chat/index.ts'

/** Neighbouring messages. React and the engine pass over a block as one, however long the chat is. */
export interface MessageBlock {
  readonly key: number
  readonly messages: readonly ChatMessageView[]
}

/** Each block costs a little in every frame, and its rows are laid out at once as it comes near. */
const BLOCK_SIZE = 64

/** A block in the making, and the earlier one whose place it takes. */
interface Run {
  home?: MessageBlock
  readonly members: ChatMessageView[]
}

const sameRecords = (a: readonly unknown[], b: readonly unknown[]): boolean =>
  a.length === b.length && a.every((record, index) => record === b[index])

/**
 * A message stays in the block that it was in `before`, so that its row, and with it the reader's
 * place and selection, lives on. A block that did not change is the same record.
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

  const runs: Run[] = []
  const begun = new Set<MessageBlock>()
  for (const message of messages) {
    const home = homes.get(message.id)
    const run = runs.at(-1)
    if (run && continues(run, home)) {
      if (home && !begun.has(home)) run.home = home
      run.members.push(message)
    } else runs.push({ home, members: [message] })
    if (home) begun.add(home)
  }

  function continues({ home: own, members }: Run, home?: MessageBlock): boolean {
    if (!home) return members.length < BLOCK_SIZE
    if (begun.has(home)) return true
    // Older messages fill up the block that they come before.
    return !own && members.length + home.messages.length <= BLOCK_SIZE
  }

  return runs.map(({ home, members }) =>
    home && sameRecords(home.messages, members)
      ? home
      : { key: home?.key ?? ++lastKey, messages: members },
  )
}

/** The last `count` messages, in their blocks. */
export function newestOf(blocks: readonly MessageBlock[], count: number): MessageBlock[] {
  const newest: MessageBlock[] = []
  let missing = count
  for (const { key, messages } of blocks.toReversed()) {
    if (missing <= 0) break
    newest.unshift({ key, messages: messages.slice(-missing) })
    missing -= messages.length
  }
  return newest
}
