import { beforeEach, describe, expect, it, vi } from 'vitest'
import { createDesktopOwner } from './owner.ts'

const [alice, bob] = ['did:vq:a', 'did:vq:b']

/** Cores that write down what becomes of them, and are built when the test says so. */
function openOwner() {
  const events: string[] = []
  const builds = new Map<string | null, PromiseWithResolvers<void>>()
  const failures = new Set<string>()

  const act = (event: string) => {
    events.push(event)
    if (failures.has(event)) throw new Error(event)
  }
  const owner = createDesktopOwner(async (account) => {
    events.push(`build ${account}`)
    await builds.get(account)?.promise
    return {
      account,
      start: () => act(`start ${account}`),
      stop: async () => act(`stop ${account}`),
    }
  })
  owner.onChange(() => events.push(`${owner.ready ? 'ready' : 'left'} ${owner.session().account}`))
  return {
    owner,
    events,
    failures,
    hold(account: string) {
      const held = Promise.withResolvers<void>()
      builds.set(account, held)
      return held.resolve
    },
    /** What happened since the last call. */
    since: () => events.splice(0),
  }
}

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  return () => vi.restoreAllMocks()
})

const stale = expect.objectContaining({ code: 'ERR_STALE_SESSION' })
const stopped = expect.objectContaining({ code: 'ERR_DESKTOP_STOPPED' })

it('has no session to work in before the first switch', async () => {
  const { owner } = openOwner()
  expect(owner.session()).toEqual({ account: null, generation: 0 })
  expect(() => owner.assertSession(owner.session())).toThrow(stale)
  await expect(owner.use(owner.session(), async () => 1)).rejects.toEqual(stale)
})

it('keeps a request to the core of its session, whenever the switch comes', async () => {
  const { owner, since } = openOwner()
  await owner.switchAccount(alice)
  const session = owner.session()
  const { promise, resolve } = Promise.withResolvers<void>()
  const running = owner.use(session, async (core) => {
    await promise
    return core.account
  })
  const waiting = vi.fn()
  const queued = owner.use(session, waiting)
  await Promise.resolve()
  since()
  const switched = owner.switchAccount(bob)
  expect(() => owner.readLocal(session, () => 1)).toThrow(stale)
  // A page that comes back meanwhile gets the account that the switch brings.
  const connected = owner.connect(owner.session().generation, (core, bound) => [core, bound])
  expect(since()).toEqual(['left did:vq:a'])
  resolve()

  await expect(running).rejects.toEqual(stale)
  await expect(queued).rejects.toEqual(stale)
  expect(waiting).not.toHaveBeenCalled()
  await switched
  expect(since()).toEqual(['stop did:vq:a', 'build did:vq:b', 'start did:vq:b', 'ready did:vq:b'])
  expect(await connected).toEqual([expect.objectContaining({ account: bob }), owner.session()])
})

it('installs only the last of several accounts', async () => {
  const { owner, events, since, hold } = openOwner()
  const release = hold(alice)
  const first = owner.switchAccount(alice)
  await vi.waitFor(() => expect(events).toContain('build did:vq:a'))
  const second = owner.switchAccount(null)
  const third = owner.switchAccount(bob)
  release()
  await Promise.all([first, second, third])

  expect(since().filter((event) => !event.startsWith('left'))).toEqual([
    'build did:vq:a',
    'stop did:vq:a',
    'build did:vq:b',
    'start did:vq:b',
    'ready did:vq:b',
  ])
  const { generation } = owner.session()
  await owner.switchAccount(bob)
  expect([owner.session().generation, since()]).toEqual([generation, []])
})

describe('a change of credentials', () => {
  it('happens between two cores, unseen by the page where that is asked for', async () => {
    const { owner, events, since } = openOwner()
    await owner.switchAccount(alice)
    since()
    const select = async () => {
      events.push('select')
      return bob
    }
    await owner.switchAccount({ select, deferInvalidation: true })
    expect(since()).toEqual([
      'stop did:vq:a',
      'select',
      'build did:vq:b',
      'start did:vq:b',
      'ready did:vq:b',
    ])
  })

  it.each([
    ['cannot be made', 'select'],
    ['brings a core that does not start', 'start did:vq:b'],
    ['is cancelled', 'cancel'],
  ])('is undone when it %s, and says why', async (_, point) => {
    const { owner, failures, since } = openOwner()
    await owner.switchAccount(alice)
    const session = owner.session()
    failures.add(point)
    since()
    const cancel = new AbortController()
    const change = owner.switchAccount({
      async select() {
        if (point === 'select') throw new Error('select')
        if (point === 'cancel') cancel.abort(new Error('cancel'))
        return bob
      },
      rollback: async () => alice,
      signal: cancel.signal,
    })

    await expect(change).rejects.toThrow(point)
    expect(since().slice(-3)).toEqual(['build did:vq:a', 'start did:vq:a', 'ready did:vq:a'])
    expect(owner.session()).toEqual({ account: alice, generation: session.generation + 1 })
  })

  it('installs nothing once the program is quitting', async () => {
    const { owner, since } = openOwner()
    await owner.switchAccount(null)
    const rollback = vi.fn(async () => alice)
    let stopping: Promise<void> | undefined
    const select = async () => {
      stopping = owner.stop()
      since()
      return bob
    }
    await expect(owner.switchAccount({ select, rollback })).rejects.toEqual(stale)
    await stopping
    expect(rollback).toHaveBeenCalledOnce()
    expect(since()).toEqual([])
  })
})

it('takes no other core after one that did not stop', async () => {
  const { owner, failures, since } = openOwner()
  await owner.switchAccount(alice)
  failures.add('stop did:vq:a')
  since()
  await expect(owner.switchAccount(bob)).rejects.toThrow('stop did:vq:a')
  await expect(owner.switchAccount(bob)).rejects.toEqual(stopped)
  expect(since()).toEqual(['left did:vq:a', 'stop did:vq:a'])
})
