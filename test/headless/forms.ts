import { expect } from 'vitest'
import type { BridgeResult, DesktopSession, ProductQueryHandle } from '../../src/bridge/index.ts'
import { eventually } from './chats.ts'
import type { Desk } from './desk.ts'

let requests = 0

export function given<T>(answer: BridgeResult<T>): T {
  if (answer.ok) return answer.value
  throw new Error(answer.error.code)
}

/** A form that the page has opened, as a test reads and drives it. */
export async function openForm<T, Command, Handle extends ProductQueryHandle<T, Command>>(
  opening: Promise<BridgeResult<Handle & ProductQueryHandle<T, Command>>>,
) {
  const handle = given(await opening)
  const view = async (): Promise<T> => given(await handle.getSnapshot()).data
  return {
    ...handle,
    view,
    run: (command: Command, requestId = `request ${requests++}`) =>
      handle.execute({ requestId, command }),
    shows: (expected: object) =>
      eventually(async () => expect(await view()).toMatchObject(expected)),
  }
}

/** For forms that only somebody who is signed in can open. */
export function accountSession(desk: Desk): DesktopSession & { readonly account: string } {
  const { account, generation } = desk.session()
  return { account: account ?? '', generation }
}
