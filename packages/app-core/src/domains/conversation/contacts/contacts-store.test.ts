/*
 * Runs the contacts store on a temporary installation's database and clock, with a service that
 * accepts everything unless a test replaces one of its methods. Restarting on the same
 * installation shows what was really saved, and promises held open by a test show what happens
 * while a write or a load is still under way.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { ALICE, BOB } from '../../message/testing/account.ts'
import { temporaryInstallation } from '../../message/testing/temporary.ts'
import { type ContactsPorts, createContactsStore } from './contacts-store.ts'

type Service = ContactsPorts<unknown>['service']

const EVE = 'did:vq:e0e00000000000000000000000000000'

const ok = { ok: true } as const

/** Alice's contacts, and a store that takes everything. */
async function contactsOf(installation = temporaryInstallation(), more: Partial<Service> = {}) {
  const { accounts, contactRows, clock, stop } = installation.start()
  // Plays the store's block list. It is new for each start, so blocks that survive a restart come
  // from the database.
  const blocks = new Set<string>()
  const service: Service = {
    fetchPeerCard: async () => ({}),
    fetchPeerCardsMany: async () => new Map(),
    searchIdentity: async () => [],
    pushAddContact: async () => ok,
    pushRemark: async () => ({ ok: true, updatedAt: clock.now }),
    pushDelete: async () => ok,
    async pushBlock(did, blocked) {
      if (blocked) blocks.add(did)
      else blocks.delete(did)
      return ok
    },
    pullBlocks: async () => [...blocks],
    ...more,
  }
  const repository = { ...contactRows, ...accounts, getAccountDb: () => accounts.getAccountDb() }
  const contacts = createContactsStore({ repository, service, serverTimeNow: () => clock.now })
  // Writes are refused until the account's contacts are loaded, so the load is awaited first.
  await contacts.loadContactsForDid(ALICE)
  onTestFinished(stop)
  return { contacts, blocks, clock, stop, installation }
}

it('keeps who was blocked, and whom they were before', async () => {
  const { contacts, stop, installation } = await contactsOf()
  await contacts.addContact(BOB, ' Bobby ')
  contacts.blockPeer(BOB)
  contacts.blockPeer(EVE)
  await stop()

  const next = await contactsOf(installation)
  expect([BOB, EVE].map(next.contacts.isBlocked)).toEqual([true, true])
  // The bare hex finds the blocked record, so the add ends early: nothing is pushed and EVE stays
  // blocked.
  expect(await next.contacts.addContact(EVE.slice('did:vq:'.length))).toBe(EVE)
  expect(next.contacts.isBlocked(EVE)).toBe(true)
  // BOB was a contact before and becomes one again with his remark, while EVE was a stranger and
  // vanishes.
  next.contacts.unblockPeer(BOB)
  next.contacts.unblockPeer(EVE)
  expect(next.contacts.getContacts()).toMatchObject([
    { did: BOB, remark: 'Bobby', state: 'single' },
  ])
  await next.stop()
  // A third start proves that the removal of EVE reached the database too.
  expect((await contactsOf(installation)).contacts.getContacts()).toHaveLength(1)
})

it('adds whom the store has taken, and nobody it refuses', async () => {
  const answers: PromiseWithResolvers<{ ok: true; updatedAt: number }>[] = []
  const { contacts } = await contactsOf(undefined, {
    pushAddContact() {
      const answer = Promise.withResolvers<{ ok: true; updatedAt: number }>()
      answers.push(answer)
      return answer.promise
    },
  })
  const before = contacts.getContactWriteRevision()
  const refused = expect(contacts.addContact(BOB, 'Bobby')).rejects.toThrow('full')
  // A second write for the same peer fails before it asks the service, so it adds nothing to
  // `answers`, and the later retry is answers[1].
  await expect(contacts.addContact(BOB)).rejects.toMatchObject({ code: 'ERR_BUSY' })
  answers[0].reject(new Error('full'))
  await refused
  // A refused write neither adds the contact nor raises the revision.
  expect([contacts.getContacts(), contacts.getContactWriteRevision()]).toEqual([[], before])

  const added = contacts.addContact(BOB, 'Bobby')
  // A restore that has read the store since does not lose the remark.
  contacts.reconcileRemoteSocial([{ did: BOB, state: 'single' }], [])
  // The restore has already added BOB without a remark, so the finished add fills in the remark
  // and the time 7 on that record.
  answers[1].resolve({ ok: true, updatedAt: 7 })
  expect(await added).toBe(BOB)
  expect(contacts.getContacts()).toMatchObject([{ did: BOB, remark: 'Bobby', remarkAt: 7 }])
  // The restore leaves the revision alone, and only the completed add counts.
  expect(contacts.getContactWriteRevision()).toBe(before + 1)
})

describe('a remark', () => {
  it('holds once the store has it, unless a later one has come in', async () => {
    const { promise, resolve } = Promise.withResolvers<{ ok: true; updatedAt: number }>()
    const { contacts, clock } = await contactsOf(undefined, { pushRemark: () => promise })
    await contacts.addContact(BOB)
    const written = contacts.setContactRemark(BOB, 'mine')
    // The remark is not shown before the store has answered.
    expect(contacts.getContact(BOB)?.remark).toBeUndefined()
    await expect(contacts.setContactRemark(BOB, 'again')).rejects.toMatchObject({
      code: 'ERR_BUSY',
    })
    clock.now = 5000
    contacts.importContacts([{ did: BOB, state: 'single', remark: 'theirs', remarkAt: 4000 }])
    // The store dates this remark 3000, but one of 4000 came in after the write began, so the
    // later one stays.
    resolve({ ok: true, updatedAt: 3000 })
    await written
    expect(contacts.getContact(BOB)?.remark).toBe('theirs')
  })

  it.each([
    ['is too long', '备'.repeat(25), BOB, '超过 24 个输入单位'],
    ['is for nobody', 'x', EVE, 'ERR_CONTACT_NOT_FOUND'],
  ])('fails when it %s', async (_, remark, did, message) => {
    const { contacts } = await contactsOf()
    // 24 of these characters are just allowed, and the first case fails with 25.
    await contacts.addContact(BOB, '备'.repeat(24))
    await expect(contacts.setContactRemark(did, remark)).rejects.toThrow(message)
  })
})

it('asks for the names of all contacts at once, and not all the time', async () => {
  // Cards are keyed by bare hex, and slice(7) cuts off `did:vq:`.
  const fetchPeerCardsMany = vi.fn(async () => new Map([[BOB.slice(7), { nickname: 'Bobby' }]]))
  const { contacts, clock } = await contactsOf(undefined, { fetchPeerCardsMany })
  clock.now = Date.now()
  await contacts.addContact(BOB)
  await contacts.addContact(EVE)
  await contacts.hydrateContactIdentities()
  await contacts.hydrateContactIdentities()
  // New contacts go to the front, hence EVE before BOB. The second call comes too soon to ask
  // again.
  expect(fetchPeerCardsMany.mock.calls).toEqual([[[EVE, BOB]]])
  // No card came for EVE, so her shortened DID stands in for a name.
  expect(contacts.getContacts().map(contacts.displayContactName)).toEqual(['e0e…000', 'Bobby'])
  clock.now += 5 * 60_000
  await contacts.hydrateContactIdentities()
  expect(fetchPeerCardsMany).toHaveBeenCalledTimes(2)

  await contacts.removeContact(BOB)
  clock.now++
  await contacts.addContact(BOB)
  await contacts.hydrateContactIdentities()
  // Added anew, BOB is asked for at once, while EVE's last request is still recent enough.
  expect(fetchPeerCardsMany).toHaveBeenLastCalledWith([BOB])
  expect(contacts.getContact(BOB)).toMatchObject({ nickname: 'Bobby' })
})

it('answers for the open account before its contacts are loaded', async () => {
  const { contacts } = await contactsOf()
  await contacts.addContact(BOB)
  // Not awaited, so the list in memory is empty and still loading during the next two checks.
  const loaded = contacts.loadContactsForDid(ALICE)
  expect(contacts.findLoadedContact(ALICE, BOB)).toBeUndefined()
  // Memory cannot tell yet, so the row comes from the database, even for a DID in upper case.
  expect(await contacts.findContactByDid(ALICE, BOB.toUpperCase())).toMatchObject({ did: BOB })
  await loaded
  // Null means surely no contact, where undefined meant that nobody could tell.
  expect(contacts.findLoadedContact(ALICE, EVE)).toBeNull()
})
