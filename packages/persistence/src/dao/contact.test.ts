/*
 * Takes one contact through writing, finding, replacing and deleting on the test database. The
 * steps build on each other: the list near the end depends on all the writes before it.
 */
import type { Contact } from '@quorl/app-core/domains/conversation'
import { expect, it } from 'vitest'
import { currentDatabase, dbWrite } from '../testing/database.ts'
import { createContactDao } from './contact.ts'

const contacts = createContactDao({ dbWrite, serverTimeNow: () => 9 })

const contact = (did: string, addedAt: number, fields: Partial<Contact> = {}): Contact => ({
  did,
  state: 'single',
  remarkAt: 0,
  addedAt,
  ...fields,
})

it('replaces everything of a contact but the time it was added', async () => {
  const db = await currentDatabase()
  const full: Required<Contact> = {
    did: 'did:vq:A1',
    state: 'blocked',
    prevState: 'stranger',
    remark: 'Al',
    remarkAt: 5,
    nickname: 'a',
    username: 'b',
    avatarRef: 'r',
    addedAt: 100,
  }
  await contacts.upsertContact(db, full)
  await contacts.upsertContact(db, contact('did:vq:b2', 300))
  await contacts.upsertContact(db, contact('did:vq:c3', 200))
  expect(await contacts.getContactByDid(db, 'DID:vq:a1')).toStrictEqual(full)

  // The 400 must not be stored: with it this contact would lead the list, while the kept 100 puts
  // it last, after 300 and 200.
  const blocked = contact('did:vq:A1', 400, { state: 'blocked', prevState: 'single' })
  await contacts.upsertContact(db, blocked)
  // Deleting minds the case of the did, so this removes nothing and the contact is still in the
  // list below.
  await contacts.deleteContact(db, 'did:vq:a1')
  expect(await contacts.listContacts(db)).toStrictEqual([
    contact('did:vq:b2', 300),
    contact('did:vq:c3', 200),
    { ...blocked, addedAt: 100 },
  ])
  await contacts.deleteContact(db, 'did:vq:A1')
  expect(await contacts.getContactByDid(db, 'did:vq:a1')).toBeNull()
})
