import type { PullIndex } from '../../../../gateways/index.ts'
import { asRecord, didHex, messageOf } from '../../../../lib/index.ts'
import type { MessageDeps } from '../dependencies.ts'

const CURSORS = 'chat.cursor.v1.'
/** What versions before kept here is of no use any more. */
const OUTDATED = ['chat.held.v1.', 'chat.poisonrun.v1.']

export type PullCursors = ReturnType<typeof createPullCursors>

/**
 * How far each account has read each conversation at its store, by the conversation's address in
 * hex. A cursor that is lost or old costs a page that was read before, so nothing here fails.
 */
export function createPullCursors({ chatKv }: Pick<MessageDeps, 'chatKv'>) {
  let moved: Promise<void> | undefined

  const keyOf = (ownerDid: string, addressHex: string): string =>
    `${CURSORS}${didHex(ownerDid)}.${addressHex}`

  /** The first version knew one account, which is the one that is here. */
  async function moveLegacy(ownerDid: string): Promise<void> {
    const kv = chatKv()
    for (const key of await kv.keysWithPrefix(CURSORS)) {
      const addressHex = key.slice(CURSORS.length)
      if (addressHex.includes('.')) continue
      const cursor = await kv.get(key)
      if (cursor !== null) await kv.set(keyOf(ownerDid, addressHex), cursor)
      await kv.remove(key)
    }
    const outdated = await Promise.all(OUTDATED.map((prefix) => kv.keysWithPrefix(prefix)))
    await kv.removeMany(outdated.flat())
  }

  async function moveLegacyOnce(ownerDid: string): Promise<void> {
    moved ??= moveLegacy(ownerDid)
    const move = moved
    try {
      await move
    } catch (error) {
      if (moved === move) moved = undefined
      throw error
    }
  }

  async function loadCursor(ownerDid: string, addressHex: string): Promise<PullIndex | undefined> {
    try {
      await moveLegacyOnce(ownerDid)
      const cursor = await chatKv().get(keyOf(ownerDid, addressHex))
      return cursor === null ? undefined : asRecord(cursor)
    } catch (error) {
      console.warn('[cursor] not read:', messageOf(error))
    }
  }

  async function saveCursor(
    ownerDid: string,
    addressHex: string,
    cursor: PullIndex,
  ): Promise<void> {
    try {
      await chatKv().set(keyOf(ownerDid, addressHex), cursor)
    } catch (error) {
      console.warn('[cursor] not saved:', messageOf(error))
    }
  }

  return {
    loadCursor,
    saveCursor,

    /** Goes on where the last pull ended, and notes where this one does. */
    async withCursor<Page extends { readonly nextCursor?: PullIndex }>(
      ownerDid: string,
      addressHex: string,
      pull: (cursor: PullIndex | undefined) => Promise<Page>,
    ): Promise<Page> {
      const page = await pull(await loadCursor(ownerDid, addressHex))
      if (page.nextCursor) await saveCursor(ownerDid, addressHex, page.nextCursor)
      return page
    },

    async clearCursorsForDid(ownerDid: string): Promise<void> {
      try {
        const kv = chatKv()
        const prefixes = [CURSORS, ...OUTDATED].map((prefix) => `${prefix}${didHex(ownerDid)}.`)
        const keys = await Promise.all(prefixes.map((prefix) => kv.keysWithPrefix(prefix)))
        await kv.removeMany(keys.flat())
      } catch (error) {
        console.warn('[cursor] not cleared:', messageOf(error))
      }
    },
  }
}
