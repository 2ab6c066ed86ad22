// Looks into a profile with the desktop's keyring, while the program doesn't run: see `profile.ts`.
import { join } from 'node:path'
import { didKey } from '@quorl/app-core/lib'
import { createAccountDb } from '@quorl/persistence/database'
import { createDesktopSqlDriver } from '@quorl/platform-desktop/sql'
import { fillLargeAccount } from '../../packages/persistence/src/testing/large-account.ts'
import { createDesktopStorage } from '../../src/main/desktop/storage/index.ts'
import { sessionBus } from '../../src/shell/linux/bus.ts'
import { openSafeStorage } from '../../src/shell/linux/safe-storage.ts'

const [command, profile, did] = process.argv.slice(2)
const { safe, settled } = openSafeStorage(await sessionBus(), {
  id: 'quorl-desktop',
  name: 'Quorl',
})
// The bus has to have answered before `safe` can decrypt anything for either command.
await settled

if (command === 'secrets') {
  // Passes through what the store decrypts and copies it to stdout, which `runTool` collects. The
  // value looked up under 'any' is dropped: the lookup is there to make the store decrypt.
  function decryptString(bytes: Uint8Array): string {
    const text = safe.decryptString(bytes)
    process.stdout.write(text)
    return text
  }
  await createDesktopStorage(profile, { ...safe, decryptString }).secureStorage.get('any')
} else {
  const accounts = createAccountDb({
    driver: createDesktopSqlDriver({ directory: join(profile, 'account-databases') }),
    keyStore: createDesktopStorage(profile, safe).secureStorage,
    accountId: didKey,
    migrate: async () => {},
  })
  const db = await accounts.openAccountDb(did)
  await fillLargeAccount(db)
  // Derives each peer from the conversation's own time, as 32 hex digits padded with zeros: a
  // `last_ts` of 255 ends in `0100`. Rows with the same `last_ts` would get the same peer.
  await db.execAsync("UPDATE conversation SET peer_did = printf('did:vq:%032x', last_ts + 1)")
  await accounts.closeAccountDb()
}
// Exits only once stdout is flushed, or the piped output could be cut short.
process.stdout.end(() => process.exit())
