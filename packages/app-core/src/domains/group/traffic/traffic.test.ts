/*
 * Checks the behaviour that normal and privacy groups must share, by running the same tests once
 * for each entry of KINDS. Each test builds its own network of three people in one group, acts
 * through the entry's functions, awaits quiet() and then compares what the devices show.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { quiet as silence } from '../../message/chat/receive/testing/scenes.ts'
import { KINDS } from './testing/kinds.ts'
import { groupPeople } from './testing/people.ts'

beforeEach(silence)

describe.each(KINDS)('in a $kind group', ({ make, say, edit, react, read }) => {
  // Alice is the owner because she comes first after people in make; the other two join as
  // members.
  async function three() {
    const people = await groupPeople()
    const alice = await people.start()
    const bob = await people.start()
    const carol = await people.start()
    return { ...people, alice, bob, carol, groupId: await make(people, alice, bob, carol) }
  }

  it('a text reaches every member once, live or from the store', async () => {
    const { alice, bob, carol, groupId, quiet } = await three()
    carol.goOffline()
    await say(bob, groupId, 'hello')
    await say(alice, groupId, 'hi')
    await quiet()
    const seen = () => [alice, bob, carol].map(({ texts }) => texts(groupId))
    expect(seen()).toEqual([['hello', '> hi'], ['> hello', 'hi'], []])
    // Alice and Bob come back too, though they never left. They pull from the store what they
    // already have from live delivery, and must not show it twice.
    await Promise.all([alice, bob, carol].map((device) => device.comeBack()))
    expect(seen()).toEqual([
      ['hello', '> hi'],
      ['> hello', 'hi'],
      ['hello', 'hi'],
    ])
  })

  it('only the author changes a text', async () => {
    const { alice, bob, carol, groupId, quiet } = await three()
    // The sender's device and sequence number together name a text; later changes refer to it as
    // deviceHex:seq.
    const { deviceHex, seq } = await say(bob, groupId, 'helo')
    await quiet()
    await edit(carol, groupId, `${deviceHex}:${seq}`, 'forged')
    await edit(bob, groupId, `${deviceHex}:${seq}`, 'hello')
    await quiet()
    expect(alice.texts(groupId)).toEqual(['hello'])
  })

  it('reactions and read marks find the text that they are about', async () => {
    const { alice, bob, carol, groupId, quiet } = await three()
    const { deviceHex, seq } = await say(bob, groupId, 'hello')
    await quiet()
    const id = `${deviceHex}:${seq}`
    await react(alice, groupId, id, '👍', 'add')
    // Carol leaves between the first reaction and the rest, so she must end with the thumbs-up
    // that Alice has since replaced for Bob.
    carol.goOffline()
    await react(alice, groupId, id, '🎉', 'add')
    await react(alice, groupId, id, '👍', 'remove')
    await read(alice, groupId)
    await quiet()
    const rowOf = ({ state }: typeof bob) => state.snapshot()[0].messages[0]
    // The keys of the reactions are left aside: one inner list with one emoji means one person
    // with one reaction.
    expect(Object.values(rowOf(bob).reactions ?? {})).toEqual([['🎉']])
    expect(rowOf(bob).status).toBe('read')
    expect(Object.values(rowOf(carol).reactions ?? {})).toEqual([['👍']])
  })

  it('a reaction that was taken back does not return with what comes late', async () => {
    const { alice, bob, groupId, quiet, publish } = await three()
    const { deviceHex, seq } = await say(bob, groupId, 'hello')
    await quiet()
    // The spy still passes calls on, so Bob gets the reactions while their bytes are kept for
    // sending again.
    const sending = vi.spyOn(alice.transport(), 'publish')
    for (const change of ['add', 'remove', 'add', 'remove'] as const) {
      await react(alice, groupId, `${deviceHex}:${seq}`, '👍', change)
      const madeAt = Date.now() // nobody changes their mind within a millisecond
      // Waits for the clock to move on, so that no two changes carry the same millisecond and
      // their order is plain.
      await vi.waitUntil(() => Date.now() > madeAt, { interval: 1 })
    }
    await quiet()
    // Calls count from 0, so the third one is the second add. Its bytes go out again after the
    // last remove, and the older add must lose.
    const [topic, added] = sending.mock.calls[2]
    publish(topic, added)
    await quiet()
    expect(bob.state.snapshot()[0].messages[0].reactions).toBeUndefined()
  })
})
