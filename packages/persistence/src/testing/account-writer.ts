// Goes from account to account until it is killed, and prints each message once it is stored.
import { writeSync } from 'node:fs'
import { openOldAccounts } from './old-accounts.ts'

const [directory = '', run = ''] = process.argv.slice(2)
const { accounts, chats } = openOldAccounts(directory)
console.log = () => {}
writeSync(1, 'ready\n')

for (let turn = 0; ; turn++) {
  const account = ['alice', `new-${run}-${turn}`, 'bob'][turn % 3]
  const db = await accounts.openAccountDb(account)
  for (const number of [1, 2, 3]) {
    const id = `${run}-${turn}-${number}`
    await chats.upsertMessage(db, 'c1', { id, fromMe: true, text: 'written just now', ts: turn })
    writeSync(1, `${account} ${id}\n`)
  }
}
