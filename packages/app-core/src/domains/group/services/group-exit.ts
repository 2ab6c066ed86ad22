import { messageOf } from '../../../lib/index.ts'

/**
 * An exit whose answer was lost may have happened all the same. Fails as the write did, unless the
 * store says that it is done.
 */
export async function confirmGroupExit(
  write: () => Promise<unknown>,
  isDone: () => Promise<boolean>,
): Promise<void> {
  try {
    await write()
  } catch (error) {
    const hasHappened = await isDone().catch((failure) => {
      console.warn('[group-exit] Unable to confirm the write:', messageOf(failure))
      return false
    })
    if (!hasHappened) throw error
  }
}
