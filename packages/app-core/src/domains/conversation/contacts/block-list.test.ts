/*
 * Drives a block list through fake ports, with fake timers for the pause between retries. The
 * mocks of reconcile and pushBlock show what reaches the contacts and the store, and in which
 * order.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { createBlockList } from './block-list.ts'

const ALICE = 'did:vq:a1'
const BOB = 'did:vq:b0'
const EVE = 'did:vq:e0'

// Vitest runs the returned function after each test, which brings the real timers back.
beforeEach(() => {
  vi.useFakeTimers()
  return () => void vi.useRealTimers()
})

/** Alice's contacts, loaded, and a store that answers as the test says. */
function blockList(pullBlocks: () => Promise<string[]>) {
  // Both identity ports read this object when called, so a test switches accounts by setting
  // `did`.
  const account = { did: ALICE as string | null }
  const reconcile = vi.fn()
  const pushBlock = vi.fn(async () => ({ ok: true }) as const)
  const list = createBlockList({
    ownerDid: () => account.did,
    contactsReady: async () => {},
    contactsLoadedFor: (did) => account.did === did,
    reconcile,
    pushBlock,
    pullBlocks,
  })
  return { ...list, account, reconcile, pushBlock }
}

describe('an account that starts', () => {
  it('takes no messages before its block list has come, however long that takes', async () => {
    const pullBlocks = vi.fn<() => Promise<string[]>>().mockRejectedValue(new Error('offline'))
    const { waitForFreshBlocks, isBlockListReadyForAccount, reconcile } = blockList(pullBlocks)
    const onFresh = vi.fn()
    const fresh = waitForFreshBlocks(ALICE, onFresh)
    await vi.advanceTimersByTimeAsync(60_000)
    // One pull goes out at once and one after each pause of 3000 ms: 1 + 60000 / 3000 = 21.
    expect([pullBlocks.mock.calls.length, onFresh.mock.calls.length]).toEqual([21, 0])
    // Only the account that waits is held back, so Bob counts as ready.
    expect([ALICE, BOB].map(isBlockListReadyForAccount)).toEqual([false, true])
    pullBlocks.mockResolvedValue([EVE])
    await vi.advanceTimersByTimeAsync(3000)
    expect(await fresh).toEqual([EVE])
    expect(reconcile).toHaveBeenCalledWith([EVE])
    expect([isBlockListReadyForAccount(ALICE), onFresh.mock.calls.length]).toEqual([true, 1])
  })

  it('waits no longer once it is left', async () => {
    const { waitForFreshBlocks, account } = blockList(() => Promise.reject(new Error('offline')))
    // The expectation is attached before time moves, so the rejection has a handler when it comes.
    const fresh = expect(waitForFreshBlocks(ALICE)).rejects.toThrow('因身份切换而取消')
    await vi.advanceTimersByTimeAsync(1000)
    // The switch falls into the pause that ends at 3000 ms, and the loop notices it only on
    // waking.
    account.did = BOB
    await vi.advanceTimersByTimeAsync(3000)
    await fresh
  })
})

describe('what the user blocks', () => {
  it('while the list is on its way is not undone by it', async () => {
    const { promise: old, resolve: answer } = Promise.withResolvers<string[]>()
    const pullBlocks = vi.fn(() => old)
    const { refreshBlocksFromStore, push, reconcile } = blockList(pullBlocks)
    const refreshed = refreshBlocksFromStore(ALICE)
    // The push has to come after the pull has begun, or the pull would already count it and not be
    // repeated.
    await vi.waitFor(() => expect(pullBlocks).toHaveBeenCalled())
    push(EVE, true)
    pullBlocks.mockResolvedValue([BOB, EVE])
    // The answer [BOB] is older than the push, so it is thrown away and the second pull gives
    // [BOB, EVE].
    answer([BOB])
    await refreshed
    expect(reconcile.mock.calls).toEqual([[[BOB, EVE]]])
  })

  it('and the store has not taken stays blocked, and is told it again', async () => {
    const { pullBlocks, refreshBlocksFromStore, push, pushBlock, reconcile } = blockList(
      async () => [BOB],
    )
    pushBlock.mockRejectedValue(new Error('offline'))
    push(EVE, true)
    push(BOB, false)
    await refreshBlocksFromStore(ALICE)
    // Neither push was confirmed, so both are laid over the store's [BOB]: EVE is added, BOB is
    // taken out.
    expect(reconcile).toHaveBeenLastCalledWith([EVE])
    // This is the list's own pullBlocks, which adds the owed changes, and not the port passed in.
    expect(await pullBlocks()).toEqual([EVE])
    pushBlock.mockClear().mockResolvedValue({ ok: true })
    await refreshBlocksFromStore(ALICE)
    expect(pushBlock.mock.calls).toEqual([
      [EVE, true, ALICE],
      [BOB, false, ALICE],
    ])
  })

  it('and unblocks at once reaches the store in this order', async () => {
    const { push, pushBlock } = blockList(async () => [])
    const { promise, resolve } = Promise.withResolvers<{ ok: true }>()
    pushBlock.mockReturnValueOnce(promise)
    push(EVE, true)
    // The first push is still open, so this one only replaces the owed entry, and the running loop
    // sends it afterwards.
    push(EVE, false)
    expect(pushBlock.mock.calls).toEqual([[EVE, true, ALICE]])
    resolve({ ok: true })
    await vi.waitFor(() => expect(pushBlock).toHaveBeenLastCalledWith(EVE, false, ALICE))
  })
})
