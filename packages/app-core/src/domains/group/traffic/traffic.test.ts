import { beforeEach, describe, expect, it } from 'vitest'
import { quiet as silence } from '../../message/chat/receive/testing/scenes.ts'
import { groupPeople } from './testing/people.ts'

beforeEach(silence)

type People = Awaited<ReturnType<typeof groupPeople>>
type Device = Awaited<ReturnType<People['start']>>

const KINDS = [
  {
    kind: 'normal',
    make: ({ makeGroup }: People, ...devices: [Device, ...Device[]]) => makeGroup(...devices),
    say: (device: Device, groupId: string, text: string) => device.sendGroup(groupId, text),
    edit: (device: Device, ...edit: [string, string, string]) => device.sendGroupEditWire(...edit),
  },
  {
    kind: 'privacy',
    make: ({ makePrivacyGroup }: People, ...devices: [Device, ...Device[]]) =>
      makePrivacyGroup(...devices),
    say: (device: Device, groupId: string, text: string) => device.sendPrivacyGroup(groupId, text),
    edit: (device: Device, ...edit: [string, string, string]) =>
      device.sendPrivacyGroupEditWire(...edit),
  },
]

describe.each(KINDS)('in a $kind group', ({ make, say, edit }) => {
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
    await Promise.all([alice, bob, carol].map((device) => device.comeBack()))
    expect(seen()).toEqual([
      ['hello', '> hi'],
      ['> hello', 'hi'],
      ['hello', 'hi'],
    ])
  })

  it('only the author changes a text', async () => {
    const { alice, bob, carol, groupId, quiet } = await three()
    const { deviceHex, seq } = await say(bob, groupId, 'helo')
    await quiet()
    await edit(carol, groupId, `${deviceHex}:${seq}`, 'forged')
    await edit(bob, groupId, `${deviceHex}:${seq}`, 'hello')
    await quiet()
    expect(alice.texts(groupId)).toEqual(['hello'])
  })
})
