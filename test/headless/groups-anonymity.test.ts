import { didKey } from '@quorl/app-core/lib'
import { expect, it, onTestFinished, vi } from 'vitest'
import { desktopCoreLog } from '../../src/main/desktop/log/index.ts'
import { eventually, openNetwork } from './chats.ts'
import { groupsOf, keysOf, type Member, managementOf, threeIn } from './groups.ts'

/** Notes what a method is called with, and lets it work. */
function listen<Method extends string>(
  to: Record<Method, (...args: never[]) => unknown>,
  ...methods: Method[]
) {
  const heard: unknown[] = []
  for (const method of methods) {
    const real = to[method]
    const spy = vi.spyOn(to, method as never).mockImplementation(((...args: never[]) => {
      heard.push(args)
      return real.apply(to, args)
    }) as never)
    onTestFinished(() => void spy.mockRestore())
  }
  return heard
}

/** The ways in which bytes can stand in a text, also amid others. */
function spellings(hex: string): string[] {
  const bytes = Buffer.from(hex, 'hex')
  const shifted = [0, 1, 2].map((by) => {
    const text = Buffer.concat([Buffer.alloc(by), bytes]).toString('base64')
    return text.slice(4, Math.floor(((by + bytes.length) * 8) / 6) - 2)
  })
  return [hex, ...shifted]
}

const found = (text: string, secrets: readonly string[]): string[] =>
  secrets.filter((hex) => spellings(hex).some((spelling) => text.includes(spelling)))

it('tells no store and no member of a privacy group who is in it, and no log its keys', async () => {
  const requests = listen(globalThis as never, 'fetch')
  const logged = [
    ...[listen(console as never, 'log', 'info', 'warn', 'error', 'debug')],
    ...[listen(desktopCoreLog as never, 'trace')],
  ]
  const net = await openNetwork()
  const { alice, bob, carol } = await threeIn(net, 'privacy')
  const members: Member[] = [alice, bob, carol]
  const manage = managementOf(alice, 'privacy')
  for (const [index, member] of members.entries()) {
    member.write(`text ${index}`)
    for (const each of members) await eventually(() => expect(each.texts()).toHaveLength(index + 1))
    member.look()
  }
  await bob.react('text 0', '👍')
  await carol.edit('text 2', 'another text')
  await manage.announce('nothing to see')
  await manage.remove(bob)
  await managementOf(carol, 'privacy').leave()

  const people = members.flatMap(({ desk }) => {
    const { accountDid, deviceId } = desk.data()
    return [didKey(accountDid), deviceId]
  })
  const ofGroups = requests.filter((request) =>
    `${[request].flat(2)[0]}`.includes('/privacy-groups/'),
  )
  // Elsewhere they are named, and found.
  expect(found(JSON.stringify(requests), people)).toEqual(people)
  expect(ofGroups.length).toBeGreaterThan(10)
  expect(found(JSON.stringify(ofGroups), people)).toEqual([])
  const topics = [...net.state.logs.values()].filter(({ rows }) =>
    rows.some(({ json }) => JSON.stringify(json).includes('"groupId"')),
  )
  expect(topics).toHaveLength(1)
  expect(found(JSON.stringify(topics), people)).toEqual([])

  const keys = await keysOf(alice)
  const { invites } = groupsOf(alice.desk).services
  const request = { groupId: alice.groupId, selfDid: alice.desk.data().accountDid, name: '' }
  const { link } = await invites.loadGroupInvite({ ...request, privacy: true })
  const log = JSON.stringify(logged)
  expect(keys.length).toBeGreaterThan(1)
  expect(found(log, keys)).toEqual([])
  expect(log).not.toContain(link.split('#')[1] ?? link)
  expect(log).toContain(alice.groupId.slice(0, 8))
})
