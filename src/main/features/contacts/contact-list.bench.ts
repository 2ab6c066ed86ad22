/*
 * Measures how the contact list copes with 2,000 contacts beside 200, for the first rows and for a
 * search. `accountWith` builds an account in memory whose data never changes, and `show` asks for
 * a snapshot in both orders. Each comparison runs the same work on the large account and, as its
 * floor, on the small one.
 */
import type { Contact } from '@quorl/app-core/domains/conversation'
import type { Conversation } from '@quorl/app-core/domains/message'
import { type BenchRow, compare } from '../../../../tools/bench/compare.ts'
import { createContactListData, type ListedAccount } from './list-data.ts'

const OWNER = `did:vq:${'a'.repeat(32)}`
const SURNAMES = '王李张刘陈杨赵黄周吴ABCDEFGHIJ'
const BUCKETS = ['online', 'recent', 'yesterday', 'earlier'] as const

const done = async () => {}
const release = () => true
const watch = () => release

/**
 * Index 255 becomes 30 zeros and "ff" after the prefix, so every DID is 39 characters long.
 */
const didOf = (index: number): string => `did:vq:${index.toString(16).padStart(32, '0')}`
/**
 * Makes the items out of order, so that sorting has work to do. The factor shares no divisor with
 * the lengths used here, so each index comes exactly once: for 200 they begin 0, 119, 38.
 */
const times = <T>(length: number, make: (index: number) => T): T[] =>
  Array.from({ length }, (_, index) => make((index * 7919) % length))

/** An account whose contacts half have a chat. */
function accountWith(count: number): ListedAccount {
  const contacts = times(
    count,
    (index): Contact => ({
      did: didOf(index),
      state: 'single',
      nickname: `${SURNAMES[index % SURNAMES.length]}${index}`,
      username: `user${index}`,
      addedAt: index,
    }),
  )
  // These have the DIDs of the lower half of the indexes, so each chat belongs to a contact.
  const conversations = times(
    count / 2,
    (index): Conversation => ({
      id: `c${index}`,
      did: didOf(index),
      unread: 0,
      messages: [{ id: 'm', fromMe: false, text: '', ts: index }],
    }),
  )
  return {
    owner: OWNER,
    messages: { snapshot: () => conversations, subscribe: watch },
    data: {
      connection: () => 'connected',
      subscribeStatus: watch,
      display: {
        peerAvatarUrl: () => undefined,
        peerCard: () => undefined,
        subscribe: watch,
        watchForwardContacts: watch,
      },
      presence: {
        loadPresenceMany: async () => 0,
        // Position 38 is the last hex digit of the DID. A "0" has code 48 and gives "online", a
        // "1" gives "recent", and so on round the four buckets.
        presenceSnapshot: (did) => ({
          coarse: BUCKETS[did.charCodeAt(38) % BUCKETS.length],
          visible: true,
        }),
        subscribeVersion: watch,
      },
    },
    directory: {
      contacts: {
        contactsLoadedFor: () => true,
        // A search from the start at each call: a list that asked this for every contact would
        // take a hundred times as long for ten times as many.
        getContact: (did) => contacts.find((contact) => contact.did === did),
        getContacts: () => contacts,
        subscribe: watch,
      },
      localFailed: () => false,
      localReady: done,
      restore: done,
    },
  }
}

/**
 * The total is checked so that a list that drops contacts can't pass for a fast one.
 */
function show(list: ReturnType<typeof createContactListData>, total: number, query = ''): void {
  for (const sort of ['last-seen', 'name'] as const) {
    if (list.snapshot(sort, query).total !== total) throw new Error('the list is not whole')
  }
}

/** Ten times as many contacts should cost little more than ten times as much. */
export default async function bench(): Promise<BenchRow[]> {
  const [many, few] = [accountWith(2000), accountWith(200)]
  const [openMany, openFew] = [createContactListData(many), createContactListData(few)]
  return [
    await compare({
      measured: 'first rows of 2,000 contacts beside 200, in both orders',
      noticed: 'searches and contacts',
      target: 15,
      // Builds the list's data anew in each run, so that the cost of preparing it counts.
      run: () => show(createContactListData(many), 2000),
      floor: () => show(createContactListData(few), 200),
    }),
    await compare({
      measured: 'a search among 2,000 contacts beside 200, in both orders',
      noticed: 'searches and contacts',
      target: 15,
      // Uses the list opened above, so only the search is measured. Every username starts with
      // "user", so all contacts must be found, whatever the case of the letters.
      run: () => show(openMany, 2000, 'USER'),
      floor: () => show(openFew, 200, 'USER'),
    }),
  ]
}
