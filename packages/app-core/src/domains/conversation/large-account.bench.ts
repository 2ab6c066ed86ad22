import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type BenchRow, compare } from '../../../../../tools/bench/compare.ts'
import type { ConvPref } from '../../gateways/index.ts'
import { didKey } from '../../lib/index.ts'
import { ALICE, createInstallation } from '../message/testing/account.ts'
import { createContactsStore } from './contacts/index.ts'
import { createPrefSync, directSessionId } from './preferences/index.ts'
import { openConversations } from './testing/conversations.ts'

const done = async () => {}
const ok = async () => ({ ok: true }) as const
const unused = () => Promise.reject(new Error('not asked here'))

const didOf = (index: number): string => `did:vq:${index.toString(16).padStart(32, '0')}`

/** Alice's account with that many contacts and half as many conversations, on the disk. */
async function accountWith(directory: string, count: number) {
  const account = createInstallation(join(directory, `${count}`)).start()
  const { accounts, contactRows, prefRows, state } = account
  const getAccountDb = () => accounts.getAccountDb()
  const serverTimeNow = () => 1000
  const people = Array.from({ length: count }, (_, index) => didOf(index))

  const contacts = createContactsStore({
    repository: { ...contactRows, ...accounts, getAccountDb },
    service: {
      fetchPeerCard: unused,
      fetchPeerCardsMany: unused,
      searchIdentity: unused,
      pushAddContact: ok,
      pushRemark: ok,
      pushDelete: ok,
      pushBlock: ok,
      pullBlocks: async () => [],
    },
    serverTimeNow,
  })
  await contacts.loadContactsForDid(ALICE)
  contacts.importContacts(people.map((did) => ({ did, state: 'single' })))

  /** What another device has changed, a version further at each pull. */
  let version = 0
  const remote = (did: string): ConvPref => ({
    sessionAddr: directSessionId(ALICE, did),
    pinned: version % 2 === 0,
    pinnedAt: version,
    muted: false,
    muteUntil: 0,
    hidden: false,
    deleted: false,
    readWm: version,
    version,
    updatedAt: version,
    ownerSeq: 0,
  })
  const chatted = people.slice(0, count / 2)
  const sync = createPrefSync({
    repository: { ...prefRows, getAccountDb },
    getConvPref: unused,
    putConvPref: unused,
    notifyMuteCommitted: unused,
    serverTimeNow,
    async listAllConvPrefs() {
      version++
      return { prefs: chatted.map(remote), maxOwnerSeq: 0 }
    },
  })
  const { prefs, timeline } = await openConversations(account, ALICE, async () => sync)
  for (const did of chatted) timeline.addConversation(did)

  let round = 0
  return {
    close: account.stop,

    lookUp(): void {
      for (let index = 0; index < 200; index++) {
        if (!contacts.getContact(didOf(index).toUpperCase())) throw new Error('nobody is found')
      }
    },

    async takeCards(): Promise<void> {
      const nickname = `name ${++round}`
      contacts.takeCards(new Map(people.map((did) => [didKey(did), { nickname }])))
      await accounts.dbWrite(done)
      if (contacts.getContacts().at(-1)?.nickname !== nickname) throw new Error('no card is taken')
    },

    async pull(): Promise<void> {
      await prefs.syncConvPrefs()
      await accounts.dbWrite(done)
      if (state.conversations.at(-1)?.lastReadTs !== version) throw new Error('nothing is read')
    },
  }
}

/** Ten times as much should cost little more than ten times the time. */
export default async function bench(): Promise<BenchRow[]> {
  const directory = mkdtempSync(join(tmpdir(), 'quorl-bench-'))
  const [many, few] = [await accountWith(directory, 2000), await accountWith(directory, 200)]
  try {
    return [
      await compare({
        measured: 'finding 200 of 2,000 contacts beside 200 of 200',
        noticed: 'lively chats',
        target: 2,
        run: many.lookUp,
        floor: few.lookUp,
      }),
      await compare({
        measured: 'taking in the names of 2,000 contacts beside 200',
        noticed: 'the start',
        target: 15,
        run: many.takeCards,
        floor: few.takeCards,
      }),
      await compare({
        measured: 'a first pull of 1,000 preferences beside 100',
        noticed: 'accounts',
        target: 15,
        run: many.pull,
        floor: few.pull,
      }),
    ]
  } finally {
    await Promise.all([many.close(), few.close()])
    rmSync(directory, { recursive: true, force: true })
  }
}
