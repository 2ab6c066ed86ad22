import { expect, it } from 'vitest'
import { createGroupFromForm, createGroupUiCommands } from './index.ts'

const GROUP = '1'.repeat(32)
const BOB = `did:vq:${'b'.repeat(32)}`

const OPERATIONS = [
  ...['oweGroupKeys', 'noteMemberRemoval', 'distributeGroupKey', 'rotateGroupKeyAfterKick'],
  ...['createGroup', 'addGroupMembers', 'resolveGroupApplication', 'removeGroupMember'],
  ...['admitMembers', 'addGroupConversation', 'broadcastGroupSystemMessage'],
  'sendMyGroupsSyncNotice',
]

/** All that the commands can ask for, and in which order they did. */
function operations() {
  const calls: string[] = []
  const listening = OPERATIONS.map((name) => [
    name,
    async () => {
      calls.push(name)
      return { added: [], announcement: null }
    },
  ])
  const all = Object.fromEntries(listening)
  return { calls, ports: { ...all, group: all } as never }
}

const form = { private: false, ownerDid: '', groupId: GROUP, name: 'walks', memberDids: [BOB] }
const commands = createGroupUiCommands

it.each<[string, string[], (ports: never) => Promise<unknown>]>([
  [
    'making a group',
    ['oweGroupKeys', 'createGroup', 'addGroupConversation'],
    (ports) => createGroupFromForm(ports, form),
  ],
  [
    'adding somebody',
    ['oweGroupKeys', 'addGroupMembers', 'admitMembers'],
    (ports) => commands(ports).addMembers(GROUP, [BOB]),
  ],
  [
    'letting somebody in',
    ['oweGroupKeys', 'resolveGroupApplication', 'admitMembers'],
    (ports) => commands(ports).resolveApplication(GROUP, BOB, true),
  ],
  [
    'refusing somebody',
    ['resolveGroupApplication'],
    (ports) => commands(ports).resolveApplication(GROUP, BOB, false),
  ],
  [
    'removing somebody',
    ['noteMemberRemoval', 'removeGroupMember', 'rotateGroupKeyAfterKick'],
    (ports) => commands(ports).removeMember(GROUP, BOB),
  ],
])('notes what %s does to the keys before the store is asked', async (_, order, run) => {
  const { calls, ports } = operations()
  await run(ports)
  expect(calls.slice(0, 3)).toEqual(order)
})
