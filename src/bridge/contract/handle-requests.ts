import { either, id, nothing, type Rule, record, text } from './rules.ts'

/** What can be asked of every flow that was opened; each feature adds how it is opened, and more. */
export const onHandle = <C>(command: Rule<C>) => ({
  getSnapshot: { handle: id },
  execute: { handle: id, input: record({ requestId: id, command }) },
  close: { handle: id },
})

/** A page of what matches a text; the first page has no cursor. */
export const isPageQuery = record({ query: text(0, 4096), cursor: either(nothing, id) })
