import type { Contact } from '@quorl/app-core/domains/conversation'
import { nameInitial } from '@quorl/ui-shared/formatters'
import { expect, it } from 'vitest'
import { createContactLister, searchMatch } from './listed-contacts.ts'
import { contactLines } from './person.ts'

const OWNER = `did:vq:${'a'.repeat(32)}`
const BOB = `did:vq:${'b0'.repeat(16)}`

const contact = (fields: Partial<Contact> = {}): Contact => ({
  did: BOB,
  state: 'single',
  addedAt: 1,
  ...fields,
})
const listedContacts = createContactLister(OWNER)

it('lists everybody once, but neither blocked people nor the account itself', () => {
  const upper = BOB.toUpperCase().slice(7)
  const eve = `did:vq:${'e'.repeat(32)}`
  const listed = listedContacts([
    contact({ nickname: 'Bob' }),
    contact({ did: upper, nickname: 'again' }),
    contact({ did: eve }),
    contact({ did: eve.toUpperCase().slice(7), state: 'blocked' }),
    contact({ did: OWNER }),
    contact({ did: 'did:vq:nobody' }),
  ])
  expect(listed.map(({ title }) => title)).toEqual(['Bob'])
})

it.each([
  ['bo', { nickname: 'Bob', username: 'bobby' }, { field: 'username', value: 'bobby' }],
  ['bob', { username: 'Bob' }, undefined], // the title is "@Bob"
  ['bob', { nickname: 'Bob', remark: 'Colleague' }, { field: 'nickname', value: 'Bob' }],
  ['coll', { nickname: 'Bob', remark: 'Colleague' }, undefined],
  ['b0b0b', { nickname: 'Bob' }, { field: 'did', value: BOB.slice(7) }],
  ['did:vq', { nickname: 'Bob' }, null],
  ['', { nickname: 'Bob' }, undefined],
])('finds by "%s" in %o, and shows why: %o', (keyword, fields, match) => {
  const [listed] = listedContacts([contact(fields)])
  const found = listed && searchMatch(listed, keyword)
  expect(found === null ? null : found?.match).toEqual(match)
})

it.each([
  ['#', ['', ' ', '@bob', '7up', 'Émile', '🙂', '\u3400']],
  ['B', ['bob', ' Bob', '八']],
  ['A', ['阿', '啊']],
  ['P', ['啪', '彭']],
  ['Q', ['七', '钱']],
  ['S', ['撒', '孙']],
  ['T', ['他', '塌']],
  ['W', ['挖', '王']],
  ['X', ['西', '昔', '许']],
  ['Z', ['匝', '张']],
])('files under %s: %s', (initial, names) => {
  expect(names.map(nameInitial)).toEqual(names.map(() => initial))
})

it.each([
  [{ remark: ' ', nickname: ' Bob ', username: 'b' }, 'Bob', '@b'],
  [{ remark: 'Bobby', nickname: 'Bob' }, 'Bobby', 'b0b…0b0'],
  [{ username: 'bob' }, '@bob', 'b0b…0b0'],
  [{}, 'b0b…0b0', null],
])('shows %o in two lines', (person, title, subtitle) => {
  expect(contactLines({ did: BOB, ...person })).toEqual({ title, subtitle })
})
