/*
 * Checks that tasks for one host share three slots, start in the order of the calls and give their
 * slot back after a failure too. Each task notes its start and then hangs on a promise that the
 * test settles by hand.
 */
import { expect, it } from 'vitest'
import { createLanes } from './lanes.ts'

it('runs three tasks a host, in the order of the calls, past a failure', async () => {
  const inBackgroundLane = createLanes()
  const started: string[] = []
  const running = new Map<string, PromiseWithResolvers<void>>()
  const run = (base: string, name: string) =>
    inBackgroundLane(base, () => {
      started.push(name)
      running.set(name, Promise.withResolvers())
      return running.get(name)?.promise ?? Promise.reject()
    })
  const settle = () => new Promise((resolve) => setImmediate(resolve))

  const first = run('https://store/', 'a')
  const others = [run('https://STORE', 'b'), run('https://store/x', 'c')]
  others.push(run('https://store', 'd'), run('https://store', 'e'), run('https://store:443', 'f'))
  // `b` and `c` share the lane of `a` despite capitals and path; `f` names a port and gets its
  // own.
  expect(started).toEqual(['a', 'b', 'c', 'f'])

  running.get('a')?.reject(new Error('ERR_A'))
  await expect(first).rejects.toThrow('ERR_A')
  await settle()
  expect(started).toEqual(['a', 'b', 'c', 'f', 'd'])

  running.get('b')?.resolve()
  await settle()
  for (const { resolve } of running.values()) resolve()
  await Promise.all(others)
  expect(started).toEqual(['a', 'b', 'c', 'f', 'd', 'e'])
})
