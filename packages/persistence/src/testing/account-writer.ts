// Goes from account to account until it is killed. It prints each step as it begins, and each
// message once it is stored.
import { writeSync } from 'node:fs'
import type { JournalEntry } from '@quorl/app-core/domains/message/chat/receive'
import { createChatDao, createPendingInboundDao } from '../dao/index.ts'
import { BATCH, openOldAccounts } from './old-accounts.ts'
import { PLAIN_TEXTS } from './plain-texts.ts'

const [directory = '', run = ''] = process.argv.slice(2)
/**
 * The write is synchronous, so a line has left the process before the next step starts and a kill
 * cannot swallow it.
 */
const print = (line: string) => writeSync(1, `${line}\n`)
// Migrations log too, and the reader of stdout expects only this script's lines.
console.log = () => {}

const { accounts } = openOldAccounts(directory, (phase, step) => {
  print(phase)
  return step()
})
const { dbWrite } = accounts
const chats = createChatDao({ dbWrite, ...PLAIN_TEXTS })
const journal = createPendingInboundDao({ dbWrite, serverTimeNow: Date.now, isCountable: Boolean })

/**
 * The guest's name holds run and turn, so the ids differ from turn to turn, while the three
 * accounts of one turn get the same ones.
 */
const batchOf = (deviceHex: string): JournalEntry[] =>
  Array.from({ length: BATCH }, (_, seq) => ({
    id: `${deviceHex}:${seq}`,
    peerDid: 'p',
    senderHex: 'p',
    deviceHex,
    seq,
    messageType: 0,
    wire: new Uint8Array(1000),
    plaintext: null,
    reason: null,
    gen: 0,
  }))

for (let turn = 0; ; turn++) {
  const guest = `guest-${run}-${turn}`
  for (const account of ['alice', guest, 'bob']) {
    const db = await accounts.openAccountDb(account)
    print('write')
    await journal.journalBatch(db, batchOf(guest))
    async function store(number: number): Promise<void> {
      const id = `${run}-${turn}-${number}`
      await chats.upsertMessage(db, 'c1', { id, fromMe: true, text: 'written just now', ts: turn })
      // Printed only after the upsert has resolved: a kill in between can leave a stored message
      // without its line.
      print(`stored ${account} ${id}`)
    }
    for (const number of [0, 1, 2]) await store(number)
    await Promise.all([3, 4, 5, 6, 7].map(store)) // in one commit
  }
  // Printed before the deletion, so after a kill the guest's file may be there or not.
  print(`delete ${guest}`)
  await accounts.deleteAccountDb(guest)
}
