import { id, type Rule, record } from './rules.ts'

/** What can be asked of every flow that was opened; each feature adds how it is opened, and more. */
export const onHandle = <C>(command: Rule<C>) => ({
  getSnapshot: { handle: id },
  execute: { handle: id, input: record({ requestId: id, command }) },
  close: { handle: id },
})
