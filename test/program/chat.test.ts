import type { ServiceNetwork } from '@quorl/dev-network'
import { describe, expect, it, onTestFinished } from 'vitest'
import type { Running } from './desk.ts'
import { type Line, onScreen, PATIENCE } from './screen.ts'
import { aliceAndBob } from './two-people.ts'

const HOUR_MS = 3_600_000

/** What follows the "hello" with which the chat began. */
const talkOf = async ({ lines }: Pick<Running, 'lines'>) => (await lines()).slice(1)

const shows = (person: Pick<Running, 'lines'>, ...expected: Line[]) =>
  expect.poll(() => talkOf(person), PATIENCE).toEqual(expected)

const devicesAt = ({ state }: ServiceNetwork) =>
  [...state.accounts.values()].map(({ devices }) => [...devices.keys()])

describe('two programs side by side', { timeout: 300_000 }, () => {
  it('chat up to "read", and forget nothing when both are killed', async () => {
    const { net, alice, bob } = await aliceAndBob(onTestFinished)
    await expect.poll(bob.unread, PATIENCE).toBe(1)
    await Promise.all([alice.openChat(), bob.openChat()])
    await bob.write('hi')
    await shows(alice, ['hi', 'theirs'])
    await alice.write('你好 👋')
    await shows(alice, ['hi', 'theirs'], ['你好 👋', 'read'])
    await shows(bob, ['hi', 'read'], ['你好 👋', 'theirs'])

    await bob.page.getByRole('button', { name: '最小化窗口' }).click()
    await expect.poll(bob.isMinimized, PATIENCE).toBe(true)
    await alice.write('still there?')
    await expect.poll(bob.unread, PATIENCE).toBe(1)
    const lastOfAlice = async () => (await alice.lines()).at(-1)
    await expect.poll(lastOfAlice, PATIENCE).toEqual(['still there?', 'delivered'])

    const [alices, bobs, devices] = [await talkOf(alice), await talkOf(bob), devicesAt(net)]
    await Promise.all([alice.kill(), bob.kill()])
    const [aliceAgain, bobAgain] = await Promise.all([alice.desk.start(), bob.desk.start()])
    await aliceAgain.openChat()
    await shows(aliceAgain, ...alices)
    await expect.poll(bobAgain.unread, PATIENCE).toBe(1)
    await bobAgain.openChat()
    await shows(bobAgain, ...bobs)
    await shows(aliceAgain, ...alices.slice(0, -1), ['still there?', 'read'])
    expect(devicesAt(net)).toEqual(devices)
    expect([await aliceAgain.program.quit(), await bobAgain.program.quit()]).toEqual([0, 0])
  })

  it('keep what is written while the relay is gone, and bring it once', async () => {
    const { net, alice, bob } = await aliceAndBob(onTestFinished)
    await Promise.all([alice.openChat(), bob.openChat()])

    const [relay] = net.relays
    await relay.stop()
    await alice.write('one')
    await alice.write('two')
    await bob.write('three')
    await shows(alice, ['one', 'sending'], ['two', 'sending'])
    await shows(bob, ['three', 'sending'])
    await relay.restart()

    const from = async (person: Running, isTheirs: boolean) =>
      (await talkOf(person)).filter(([, state]) => (state === 'theirs') === isTheirs)
    const both = () =>
      Promise.all([from(alice, false), from(bob, true), from(bob, false), from(alice, true)])
    await expect.poll(both, PATIENCE).toEqual([
      [
        ['one', 'read'],
        ['two', 'read'],
      ],
      [
        ['one', 'theirs'],
        ['two', 'theirs'],
      ],
      [['three', 'read']],
      [['three', 'theirs']],
    ])
  })

  it('agree on the order of a talk although both clocks are hours off', async () => {
    const before = await aliceAndBob(onTestFinished)
    await Promise.all([before.alice.program.quit(), before.bob.program.quit()])
    const [alice, bob] = await Promise.all([
      before.alice.desk.start({ clockOffMs: 8 * HOUR_MS }),
      before.bob.desk.start({ clockOffMs: -3 * HOUR_MS }),
    ])
    await Promise.all([alice.program.said('clock.offset'), bob.program.said('clock.offset')])
    await Promise.all([alice.openChat(), bob.openChat()])
    await alice.write('question')
    await shows(bob, ['question', 'theirs'])
    await bob.write('answer')

    await shows(alice, ['question', 'read'], ['answer', 'theirs'])
    await shows(bob, ['question', 'theirs'], ['answer', 'read'])
  })

  it('go on receiving when a page crashes, and show it with the draft in the next', async () => {
    const { alice, bob } = await aliceAndBob(onTestFinished)
    await Promise.all([alice.openChat(), bob.openChat()])
    await bob.composer.fill('half a thou')
    await alice.write('so?') // the draft has long been taken when this is read
    await shows(alice, ['so?', 'read'])

    await bob.page.goto('chrome://crash').catch(() => {}) // it never answers
    await bob.program.said('renderer_gone')
    await alice.write('anybody?')
    await shows(alice, ['so?', 'read'], ['anybody?', 'delivered'])

    expect(await bob.desk.desktop.start().exited).toBe(0)
    const fresh = onScreen(await bob.program.page())
    await fresh.openChat()
    await shows(fresh, ['so?', 'theirs'], ['anybody?', 'theirs'])
    expect(await fresh.composer.inputValue()).toBe('half a thou')
    await shows(alice, ['so?', 'read'], ['anybody?', 'read'])
  })
})
