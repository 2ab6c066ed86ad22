import { expect, it } from 'vitest'
import type {
  GroupCreateCommand,
  GroupCreateSnapshot,
  GroupPickerContact,
} from '../../../../bridge/groups/index.ts'
import { createGroupAvatarHost } from '../../../account/avatars/index.ts'
import { createGroupCreateFlow } from './group-create-flow.ts'

const session = { account: 'did:vq:a', generation: 1 }

/** A form over so many contacts. The test answers each search. */
async function openFlow(count: number) {
  const people: GroupPickerContact[] = Array.from({ length: count }, (_, index) => ({
    id: `c${index}`,
    name: `Person ${index}`,
    did: `d${index}`,
    selectable: true,
  }))
  // One entry for each call of findContacts, in order: the first belongs to start, later ones to
  // changes among the people.
  const searches: { answer: (name?: string) => Promise<void> }[] = []
  let tell = () => {}
  const flow = createGroupCreateFlow({
    scope: { session, kind: 'group' },
    emit() {},
    avatars: createGroupAvatarHost({
      pickSquare: async () => null,
      pickOriginal: async () => null,
    }).flow({ windowId: 1, account: 'did:vq:a', assertOpen() {}, upload: async () => '' }),
    data: {
      newGroupId: () => 'g1',
      findContacts() {
        const { promise, resolve } = Promise.withResolvers<readonly GroupPickerContact[]>()
        searches.push({
          async answer(name) {
            resolve(name ? people.map((person) => ({ ...person, name })) : people)
            // The flow began to wait for this promise earlier, so it has taken the answer in by
            // the time this returns.
            await promise
            await Promise.resolve()
          },
        })
        return promise
      },
      watchContacts(listener) {
        tell = listener
        return () => {}
      },
      submit: async () => 'chat',
    },
  })
  await flow.start()
  await searches[0].answer()

  const data = () => flow.snapshot().data as GroupCreateSnapshot
  let requests = 0
  return {
    searches,
    peopleChange: () => tell(),
    data,
    // Reads what the page would show, including the rows kept while a search is loading or has
    // failed.
    rows() {
      const { contacts } = data()
      return (contacts.status === 'ready' ? contacts.value : contacts.previous) ?? []
    },
    async run(command: GroupCreateCommand): Promise<string> {
      const answer = await flow.execute(`${requests++}`, command)
      return answer.ok ? 'accepted' : answer.error.code
    },
  }
}

const tick = (index: number) =>
  ({ action: 'select-contact', contactId: `c${index}`, selected: true }) as const

it('keeps what the user sees and ticks while people get their pictures', async () => {
  const { run, data, rows, searches, peopleChange } = await openFlow(250)
  const cursor = data().contactsCursor ?? ''
  expect(await run({ action: 'load-more-contacts', cursor })).toBe('accepted')
  expect(rows()).toHaveLength(200)

  // Two changes start searches 1 and 2 while 200 rows are shown, so both ask for 200 again.
  peopleChange()
  peopleChange()
  expect(await run(tick(150))).toBe('accepted')
  expect(data().contacts.status).toBe('ready')
  // The newer search is answered first. The older answer then carries an outdated number and is
  // dropped, so the name stays "renamed".
  await searches[2].answer('renamed')
  await searches[1].answer('too late')

  expect(rows()).toHaveLength(200)
  expect(rows()[150].name).toBe('renamed')
  // Contact 240 is among the 250 found but not among the 200 shown, so it can't be ticked.
  expect(await run(tick(240))).toBe('ERR_FORBIDDEN')
  expect(await run({ action: 'load-more-contacts', cursor })).toBe('ERR_CURSOR_INVALID')
})

it('takes no more people than fit, and goes on only with some', async () => {
  const { run, data } = await openFlow(600)
  expect(await run({ action: 'next' })).toBe('ERR_GROUP_MEMBERS_REQUIRED')
  // Five more pages bring the 100 rows to 600, since only shown contacts can be ticked.
  for (let shown = 100; shown < 600; shown += 100) {
    await run({ action: 'load-more-contacts', cursor: data().contactsCursor ?? '' })
  }
  // Ticks 0 to 498 make 499 people, which is the limit: one more is refused until somebody is
  // taken out.
  for (let index = 0; index < 499; index++) await run(tick(index))
  expect(await run(tick(499))).toBe('ERR_GROUP_MEMBER_LIMIT')
  expect(await run({ ...tick(0), selected: false })).toBe('accepted')
  expect(await run(tick(499))).toBe('accepted')

  expect(await run({ action: 'submit' })).toBe('ERR_INVALID_STATE')
  expect(await run({ action: 'next' })).toBe('accepted')
  expect(await run({ action: 'set-name', name: 'x'.repeat(31) })).toBe('ERR_GROUP_NAME_TOO_LONG')
  // Blanks are accepted while typing and refused only at submit, where the name is trimmed.
  await run({ action: 'set-name', name: '  ' })
  expect(await run({ action: 'submit' })).toBe('ERR_GROUP_NAME_REQUIRED')
})
