/*
 * Makes a contact flow's request parser: opening takes the input, later requests name a handle.
 */
import { onHandle } from '../contract/handle-requests.ts'
import { parser, type Rule, variants } from '../contract/rules.ts'

export const parseContactRequest = <I, C>(input: Rule<I>, command: Rule<C>) =>
  parser(variants('op', { open: { input }, ...onHandle(command) }), 'ERR_ARGUMENT')
