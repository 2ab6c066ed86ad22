/*
 * Checks how backup requests move across several stores: in which order they are asked, what ends
 * the search, and how a password hint is spread. A fake post notes the base and hint of each
 * request and answers from a table keyed by store, so both result and sequence can be compared.
 */
import { expect, it } from 'vitest'
import type { JsonRecord } from '../../lib/index.ts'
import { ServiceError } from '../http/index.ts'
import { activateCore } from '../testing/core.ts'
import { type BackupGating, createBackupStore } from './backups.ts'

const gating: BackupGating = {
  oidc: { idToken: 't', ephPk: '', maxEpoch: 1, randomness: '', sigEph: '' },
}
const request = { index: 'q80=', gating }
const blobs = { encBlob: 'YQ==', encSalt: 'Yg==' }

/** Three stores: the lookup names the first, the configuration the others. */
function backupsAt(answers: Record<string, JsonRecord | Error>, swarms = ['second', 'third']) {
  const [storeSwarm0Url, storeSwarm1Url] = swarms
  activateCore({ storeSwarm0Url, storeSwarm1Url })
  const asked: [string, unknown][] = []
  const post = async (base: string, _path: string, { hint }: JsonRecord) => {
    // Noted before the answer is looked up, so a store that fails still shows in the sequence.
    asked.push([base, hint])
    const answer = answers[base] ?? {}
    if (answer instanceof Error) throw answer
    return answer
  }
  // The index must arrive here as the hex "abcd" to lead to the first store; otherwise "nowhere"
  // would appear among the bases.
  const store = createBackupStore({
    resolveStoreForBackupIndex: async (hex: string) => (hex === 'abcd' ? 'first' : 'nowhere'),
    postProto: post,
    postStore: (_tag, base, path, body) => post(base, path, body),
  })
  return { ...store, asked, bases: () => asked.map(([base]) => base).join(' ') }
}

// In the second case one store says found without blobs and another has blobs without found.
// Neither is a backup, so all three are asked and the result is null.
it.each([
  ['on the second store', { second: { found: true, blobs } }, blobs, 'first second'],
  ['nowhere', { first: { found: true }, third: { blobs } }, null, 'first second third'],
])('finds a backup %s', async (_, answers, found, bases) => {
  const { storeGetBackup, bases: asked } = backupsAt(answers)
  expect([await storeGetBackup(request), asked()]).toEqual([found, bases])
})

it('asks no further after a refusal, and no store twice', async () => {
  const refusal = new ServiceError('ERR_BACKUP_GATING_INVALID', '', 403)
  const refusing = backupsAt({ first: refusal })
  await expect(refusing.storeGetBackup(request)).rejects.toBe(refusal)
  expect(refusing.bases()).toBe('first')

  // The lookup and the configuration name the same store, and the other slot is empty, which
  // leaves one request.
  const alone = backupsAt({ first: { deleted: true } }, ['first', ''])
  expect([await alone.storeDeleteBackup(request), alone.bases()]).toEqual([true, 'first'])
})

it('keeps a hint in one place, and takes a disabled one away everywhere', async () => {
  const answers = { first: { storedAt: '7' }, second: new Error('ERR_NETWORK'), third: {} }
  const set = backupsAt(answers)
  const hint = { hintEnc: new Uint8Array([1]), enabled: true }
  // The first store keeps the hint and the others are sent an empty, disabled one. The network
  // error of the second does not spoil the result.
  expect(await set.putPasswordHint(request.index, hint, gating)).toEqual({ storedAt: 7 })
  const none = { hintEnc: '', enabled: false }
  expect(set.asked).toEqual([
    ['first', { hintEnc: 'AQ==', enabled: true }],
    ['second', none],
    ['third', none],
  ])

  const cleared = backupsAt({ ...answers, second: { storedAt: '8' } })
  const empty = { hintEnc: new Uint8Array(), enabled: false }
  // Of the replies 7, 8 and one without a time, 8 is returned.
  expect(await cleared.putPasswordHint(request.index, empty, gating)).toEqual({ storedAt: 8 })
  expect(cleared.asked.map(([, sent]) => sent)).toEqual([none, none, none])
  // Here the same network error does fail the call: a hint counts as taken away when no store has
  // failed to clear it.
  const failing = backupsAt(answers).putPasswordHint(request.index, empty, gating)
  await expect(failing).rejects.toThrow('ERR_NETWORK')
})
