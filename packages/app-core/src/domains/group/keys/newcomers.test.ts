import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { sleep } from '../../../lib/index.ts'
import { createNewcomerWatch } from './newcomers.ts'

const GROUP = '1'.repeat(32)
const silent = () => new Promise<never>(() => {})

beforeEach(() => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
})

/** A member of a normal group whose newest key here is that of epoch 1. */
function memberAt(storeEpoch: number) {
  const getGroup = vi.fn(async (): Promise<object> => ({ keyEpoch: storeEpoch }))
  const ports = {
    engine: {
      session: () => ({ did: 'did:vq:a' }),
      sameAccount: () => true,
      serverTimeNow: () => Date.now(),
      connected: () => true,
    },
    gateway: { getGroup },
    groups: { setMuteAllUntil() {} },
    keyring: { readGroupKeys: async () => [{ epoch: 1 }] },
  }
  const debts = { read: async () => ({ removed: new Map() }) }
  const replaceKey = vi.fn(async () => {})
  const distribution = { followLastJoin: async () => true, replaceKey, settleDebts: replaceKey }
  const isOwner = vi.fn(() => false)
  const memberships = { isOwner }
  const parts = [ports, debts, distribution, memberships, {}, {}] as unknown
  const watch = createNewcomerWatch(...(parts as Parameters<typeof createNewcomerWatch>))

  /** How long something waits that is written so long after the last one. */
  const after = (wait: (typeof watch)['awaitNewcomers']) => async (pause: number) => {
    await vi.advanceTimersByTimeAsync(pause)
    const writtenAt = Date.now()
    let left: number | undefined
    void wait(GROUP, 'normal').then(() => {
      left = Date.now()
    })
    while (left === undefined) await vi.advanceTimersByTimeAsync(100)
    return left - writtenAt
  }
  const [write, react] = [after(watch.awaitNewcomers), after(watch.awaitNewcomersBriefly)]
  return { getGroup, isOwner, replaceKey, watch, write, react }
}

it('asks the store once for what is written in a row, and again when somebody has come', async () => {
  const { getGroup, watch, write } = memberAt(1)
  for (let text = 0; text < 10; text++) await write(100)
  expect(getGroup).toHaveBeenCalledTimes(1)
  watch.noteArrival(GROUP)
  await write(100)
  expect(getGroup).toHaveBeenCalledTimes(2)
  await write(5_000)
  expect(getGroup).toHaveBeenCalledTimes(3)
})

it('holds up no more than the first text where the store is silent', async () => {
  const { getGroup, watch, write } = memberAt(1)
  getGroup.mockImplementation(silent)
  const waits = [await write(0), await write(5_000)]
  watch.noteAbsence()
  waits.push(await write(5_000))
  expect(waits.map((wait) => wait > 1_000)).toEqual([true, false, false])
})

it('makes no new key where a store fails that would only say that none is missing', async () => {
  const { getGroup, isOwner, replaceKey, write } = memberAt(1)
  isOwner.mockReturnValue(true)
  getGroup.mockRejectedValue(new Error('busy'))
  expect(await write(0)).toBeGreaterThan(5_000)
  expect(replaceKey).not.toHaveBeenCalled()
  getGroup.mockResolvedValue({ keyEpoch: 2 })
  await write(5_000)
  await write(0)
  expect(replaceKey).toHaveBeenCalled()
})

it('has each text wait that is written before the store has answered', async () => {
  const { getGroup, write } = memberAt(1)
  getGroup.mockImplementation(async () => {
    await sleep(2_000)
    return { keyEpoch: 1 }
  })
  const waits = await Promise.all([write(0), write(0)])
  expect(waits.map((wait) => wait > 1_000)).toEqual([true, true])
})

it('waits for one answer of a slow store, however much is written', async () => {
  const { getGroup, write } = memberAt(1)
  getGroup.mockImplementation(async () => {
    await sleep(4_000)
    return { keyEpoch: 1 }
  })
  let waited = 0
  for (let text = 0; text < 10; text++) waited += await write(100)
  expect(waited).toBeLessThan(4_200)
})

it('waits only once for a key that nobody can give, whoever comes and asks', async () => {
  const { getGroup, watch, write } = memberAt(2)
  const asking = setInterval(() => watch.noteArrival(GROUP), 300)
  const waits = [await write(0), await write(0), await write(5_000)]
  getGroup.mockResolvedValue({ keyEpoch: 4 }) // as after a removal
  waits.push(await write(5_000), await write(0))
  clearInterval(asking)
  expect(waits.map((wait) => wait > 1_000)).toEqual([true, false, false, true, false])
})

it('waits only once for such a key where the store is slow', async () => {
  const { getGroup, write } = memberAt(2)
  getGroup.mockImplementation(async () => {
    await sleep(6_000)
    return { keyEpoch: 2 }
  })
  const waits = [await write(0), await write(0), await write(3_000)]
  expect(waits.map((wait) => wait > 7_000)).toEqual([true, false, false])
})

it('asks for a reaction only where somebody may have come or gone since the last answer', async () => {
  const { getGroup, watch, react } = memberAt(1)
  for (let reaction = 0; reaction < 10; reaction++) await react(60_000)
  expect(getGroup).toHaveBeenCalledTimes(1)
  watch.noteArrival(GROUP)
  for (let reaction = 0; reaction < 10; reaction++) await react(60_000)
  expect(getGroup).toHaveBeenCalledTimes(2)
})

it.each([
  ['a key is missing that nobody can give', async () => ({ keyEpoch: 2 })],
  ['the store is silent', silent],
])('has a reaction wait for 5 seconds, and the next ones hardly, where %s', async (_, answer) => {
  const { getGroup, react } = memberAt(1)
  getGroup.mockImplementation(answer)
  const waits = [await react(0), await react(10_000), await react(10_000)]
  expect(waits.map((wait) => Math.round(wait / 1000))).toEqual([
    5,
    expect.any(Number),
    expect.any(Number),
  ])
  expect(Math.max(...waits.slice(1))).toBeLessThan(1_200)
})
