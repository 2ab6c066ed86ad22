/*
 * Checks how an account's identity in a privacy group is stored, read, cleared and told apart from
 * a damaged one. A fresh identity comes from `genGk`, and the tests then alter the disk or the
 * store beneath the code to see whether it answers, reports an error or throws.
 */
import { expect, it, vi } from 'vitest'
import { genGk } from '../../../crypto/index.ts'
import { createDisk, secretsOn } from '../../../storage/testing/disk.ts'
import { immortal } from '../../../storage/testing/life.ts'
import { ALICE } from '../../message/testing/account.ts'
import { groupKindOf } from './group-kind.ts'
import { createPrivacyGk } from './privacy-gk.ts'
import { privacyAdmissionId } from './privacy-leaves.ts'

const GROUP = '1'.repeat(32)
const STORED = `privgk.${ALICE.slice('did:vq:'.length)}.${GROUP}`

function identities() {
  const disk = createDisk()
  const secrets = secretsOn(disk, immortal)
  // The stub must return a promise, because `clearGk` attaches a `catch` to what it gets.
  const gk = createPrivacyGk(secrets, async () => {})
  return { disk, secrets, gk }
}

it('keeps an identity and its admission, and tells of its key once it was read', async () => {
  const { gk } = identities()
  const identity = genGk()
  const changes = vi.fn()
  gk.subscribePrivacySignPub(changes)
  await gk.putGk(ALICE, GROUP, identity)
  // `putGk` does not fill the map of public keys; the first successful load does, and tells the
  // listeners.
  expect(gk.getMySignPubHex(ALICE, GROUP)).toBeUndefined()
  expect(await gk.getGk(ALICE, GROUP)).toEqual(identity)
  // The key is known from `getGk` by now, so this reads nothing and the listener count stays at
  // one.
  await gk.hydrateMySignPub(ALICE, GROUP)
  expect(gk.getMySignPubHex(ALICE, GROUP)).toMatch(/^[0-9a-f]{64}$/)
  expect(changes).toHaveBeenCalledTimes(1)

  const matches = (id: string) => gk.matchesPrivacyAdmission(ALICE, GROUP, id)
  const [admission, earlier] = [identity, genGk()].map(privacyAdmissionId)
  expect([await matches(admission), await matches(earlier)]).toEqual([true, false])
  await gk.clearGk(ALICE, GROUP)
  // With the identity gone, the answer comes from the last remembered admission, which `clearGk`
  // leaves in place.
  expect([await matches(admission), await matches(earlier)]).toEqual([true, false])
  expect(await gk.readGkState(ALICE, GROUP)).toBe('absent')
})

it('takes an identity that it cannot read for another thing than none', async () => {
  const { disk, gk } = identities()
  await gk.putGk(ALICE, GROUP, genGk())
  const whole = disk.secrets.get(STORED) ?? ''
  const kind = () =>
    groupKindOf({ gk, timeline: { conversationKind: () => undefined } }, ALICE, GROUP)
  expect(await kind()).toBe('privacy')
  // The first text is cut off and no longer parses; the second is valid JSON with an empty field,
  // which `parseIdentity` rejects.
  for (const damaged of [whole.slice(0, -9), whole.replace(/"boxPub":"\w+"/, '"boxPub":""')]) {
    disk.secrets.set(STORED, damaged)
    expect(await gk.getGk(ALICE, GROUP)).toBeUndefined()
    expect(await gk.readGkState(ALICE, GROUP)).toBe('error')
    expect(await kind()).toBeUndefined()
    await expect(gk.loadGk(ALICE, GROUP)).rejects.toThrow()
    await expect(gk.matchesPrivacyAdmission(ALICE, GROUP, '')).rejects.toThrow()
  }
  disk.secrets.clear()
  expect([await gk.loadGk(ALICE, GROUP), await kind()]).toEqual([undefined, 'normal'])
})

it('does not pretend to have stored an identity, which could not be had back', async () => {
  const { secrets } = identities()
  const set = async () => {
    throw new Error('disk full')
  }
  // Only `set` is replaced. `putGk` lets its failure through, whereas a failure to remember the
  // admission would merely be logged.
  const gk = createPrivacyGk({ ...secrets, set }, async () => {})
  await expect(gk.putGk(ALICE, GROUP, genGk())).rejects.toThrow('disk full')
})
