/*
 * Checks how pull cursors are kept per account and conversation, against an in-memory store whose
 * raw keys the tests can seed and inspect. Expected keys are spelled out in full, so a change of
 * the key layout, which would orphan stored cursors, fails here.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { createMessageDeps } from '../dependencies.ts'
import { memoryStorage } from '../session/testing/storage.ts'
import { createPullCursors } from './pull-cursors.ts'

const ALICE = `did:vq:${'aa'.repeat(16)}`
const BOB = `did:vq:${'bb'.repeat(16)}`
const CHAT = '01'.repeat(32)
const GROUP = '02'.repeat(32)

function cursors(stored: Record<string, unknown> = {}) {
  const { kv, kvTexts } = memoryStorage()
  for (const [key, value] of Object.entries(stored)) kvTexts.set(key, JSON.stringify(value))
  const deps = createMessageDeps()
  deps.configureMessageDeps({ kv })
  return { kv, kvTexts, ...createPullCursors(deps) }
}

it('goes on for each account where its own last pull ended', async () => {
  const { withCursor, loadCursor } = cursors()
  await withCursor(ALICE, CHAT, async () => ({ nextCursor: { hlc: 'a' } }))
  // An empty page has no `nextCursor`, so nothing is written and `a` stays; the throwing pull
  // below leaves it too, since saving comes after the pull.
  await withCursor(ALICE, CHAT, async (cursor) => {
    expect(cursor).toEqual({ hlc: 'a' })
    return {}
  })
  const failing = withCursor(ALICE, CHAT, async () => {
    throw new Error('ERR_NETWORK')
  })
  await expect(failing).rejects.toThrow('ERR_NETWORK')
  expect(await loadCursor(ALICE, CHAT)).toEqual({ hlc: 'a' })
  expect(await loadCursor(BOB, CHAT)).toBeUndefined()
})

it('takes over the cursors of the first version, also after a failure on the way', async () => {
  // Dots after the prefix mark a key that already belongs to an account, so the move must leave
  // this one alone.
  const scan = `chat.cursor.v1.${'bb'.repeat(16)}.${GROUP}.keyscan.f00`
  const { kv, kvTexts, loadCursor } = cursors({
    [`chat.cursor.v1.${CHAT}`]: { hlc: 'old' },
    'chat.held.v1.x': 1,
    [scan]: 2,
  })
  const warnings = vi.spyOn(console, 'warn').mockReturnValue()
  onTestFinished(() => warnings.mockRestore())
  // The move fails after the copy to ALICE but before the old key is gone. The load answers
  // undefined, and the failed move is dropped so that the next load repeats it.
  vi.spyOn(kv, 'remove').mockRejectedValueOnce(new Error('disk full'))
  expect(await loadCursor(ALICE, CHAT)).toBeUndefined()

  // ALICE asks first and so receives the old cursor; BOB waits for the same move and finds none.
  expect(await Promise.all([loadCursor(ALICE, CHAT), loadCursor(BOB, CHAT)])).toEqual([
    { hlc: 'old' },
    undefined,
  ])
  expect([...kvTexts.keys()].sort()).toEqual([`chat.cursor.v1.${'aa'.repeat(16)}.${CHAT}`, scan])
})

it('forgets all that one account has read, and nothing of the others', async () => {
  const { kvTexts, saveCursor, clearCursorsForDid } = cursors()
  await saveCursor(ALICE, CHAT, {})
  // A longer address under the same account goes too, as clearing works by the account's prefix.
  await saveCursor(ALICE, `${GROUP}.keyscan.f00`, {})
  await saveCursor(BOB, CHAT, {})
  await clearCursorsForDid(ALICE)
  expect([...kvTexts.keys()]).toEqual([`chat.cursor.v1.${'bb'.repeat(16)}.${CHAT}`])
})
