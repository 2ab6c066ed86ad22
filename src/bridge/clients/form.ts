/*
 * Builds openers for forms, which are flows with a few extras of their own. The opener asks the
 * handle client for a flow, then joins the general operations with whatever `offer` makes from the
 * input and from `ask`.
 */
import type { AvatarsClient } from '../contract/avatars.ts'
import type { ErrorCode } from '../contract/errors.ts'
import type { BridgeResult, DesktopSession, ProductQueryHandle } from '../contract/records.ts'
import { type Ask, createHandleClient } from './handle.ts'
import type { Transport } from './transport.ts'

/**
 * Recovers the data and command types from a handle type, so callers name only the handle.
 */
type FormOf<Handle> =
  Handle extends ProductQueryHandle<infer Data, infer Command> ? [Data, Command] : never

/**
 * Opens one kind of form. `offer` gives what its handle has besides the general operations: fields of
 * the input, and operations of its own.
 */
export function createFormClient<
  Input extends { readonly session: DesktopSession },
  Handle extends ProductQueryHandle<unknown, never>,
>(
  transport: Transport,
  code: ErrorCode,
  offer: (input: Input, ask: Ask) => Omit<Handle, keyof ProductQueryHandle<unknown, never>>,
) {
  const openHandle = createHandleClient(transport, code)
  return async (input: Input): Promise<BridgeResult<Handle>> => {
    const opened = await openHandle<FormOf<Handle>[0], FormOf<Handle>[1]>(input.session, { input })
    if (!opened.ok) return opened
    const { handle, ask } = opened.value
    // The general operations come last and so win over a same-named extra. The cast is needed
    // because the compiler cannot prove that the omitted and the general part add up to `Handle`.
    return { ok: true, value: { ...offer(input, ask), ...handle } as Handle }
  }
}

/**
 * Each operation goes through the `ask` of an opened flow, so it carries that flow's handle.
 */
export const avatarsOf = (ask: Ask): AvatarsClient => ({
  catalog: () => ask('catalog'),
  pick: () => ask('pick'),
  release: (grant) => ask('release', { grant }),
})
