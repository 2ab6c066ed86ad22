/*
 * Measures a full load and save of one session with many skipped keys, against in-memory storage.
 * A single save fills the storage, and the text it leaves is the input of the floor.
 */
import { generateAccountIk, initRatchet } from '@quorl/crypto-app-sdk'
import { type BenchRow, compare } from '../../../../../../../tools/bench/compare.ts'
import { createMessageDeps } from '../dependencies.ts'
import { createSessionStore } from './session-store.ts'
import { memoryStorage } from './testing/storage.ts'

const PLACE = ['a'.repeat(32), 'b'.repeat(32)] as const
/** What months leave in a session: the keys of messages that never came. */
const WAITING_KEYS = 300

export default async function bench(): Promise<BenchRow[]> {
  const storage = memoryStorage()
  const deps = createMessageDeps()
  deps.configureMessageDeps(storage)
  const store = createSessionStore(deps, 'c'.repeat(64))
  const { publicKey, secretKey } = generateAccountIk()
  const session = initRatchet({ role: 'initiator', sk: secretKey, peerDhPub: publicKey })
  // The places must differ, or the map would hold fewer entries; the key bytes may repeat.
  for (let n = 0; n < WAITING_KEYS; n++) session.skipped.set(`${'d'.repeat(64)}:${n}`, secretKey)
  await store.saveSession(...PLACE, session)
  // The session is the only secret saved so far, so the first value is its text.
  const [text = ''] = storage.secrets.values()

  const row = await compare({
    measured: `read and write a session with ${WAITING_KEYS} waiting keys`,
    noticed: 'catching up',
    target: 6,
    async run() {
      const known = await store.loadSession(...PLACE)
      if (known) await store.saveSession(...PLACE, known)
    },
    // The same text through JSON alone, without turning keys from hex to bytes and back.
    floor: () => JSON.stringify(JSON.parse(text)),
  })
  return [row]
}
