/*
 * Checks who holds a name, that the writes are signed, and what a caller learns when the service
 * refuses or is down. Two accounts share one test network, so what one of them claims or releases
 * shows in what the other may do and find.
 */
import { expect, it } from 'vitest'
import { createNameGateway } from './names.ts'
import { testNetwork } from './testing/network.ts'
import { watchProofs } from './testing/proofs.ts'
import { signIn } from './testing/signed-in.ts'

async function namesOnNetwork() {
  const net = await testNetwork()
  // Each call signs in another account with a gateway of its own.
  const user = () => {
    const { clock, json, loadDeviceSession, account } = signIn(net)
    const baseUrl = net.services.nameBaseUrl
    const names = createNameGateway({ ...clock, ...json, baseUrl, loadDeviceSession })
    return { ...names, did: account.did }
  }
  return { net, alice: user(), bob: user() }
}

const taken = { ok: false, reason: 'conflict' }

it('gives a name to one account until that releases it', async () => {
  const { alice, bob } = await namesOnNetwork()
  expect(await alice.claimUsername('Ann')).toEqual({ ok: true })
  // Capitals make no difference to who holds a name, though the card below keeps `Ann` as it was
  // claimed.
  expect([await bob.claimUsername('ann'), await bob.renameUsername('ANN')]).toEqual([taken, taken])

  const card = { did: alice.did, username: 'Ann' }
  // A person is found by name with spaces and `@` around it, by the full DID, and by its bare hex
  // digits in capitals.
  const texts = [' @ANN ', alice.did, alice.did.slice(7).toUpperCase()]
  for (const text of texts) expect(await bob.resolveIdentity(text)).toEqual(card)
  expect(await bob.searchIdentity('an')).toEqual([card])

  expect(await alice.releaseUsername()).toEqual({ ok: true })
  expect(await bob.claimUsername('ann')).toEqual({ ok: true })
  expect(await alice.resolveIdentity('ann')).toEqual({ did: bob.did, username: 'ann' })
})

it('signs all of a claim, a change and a release', async () => {
  const { net, alice } = await namesOnNetwork()
  const check = watchProofs(net)
  expect(await check(alice.claimUsername('ann'))).toEqual({ ok: true })
  expect(await check(alice.renameUsername('anna'))).toEqual({ ok: true })
  expect(await check(alice.releaseUsername())).toEqual({ ok: true })
})

// The status decides before the code: `ERR_IN_COOLDOWN` counts with 409, but the same code with
// 403 is told as `network`.
it.each([
  ['a refusal for now', { status: 409, code: 'ERR_IN_COOLDOWN' }, 'cooldown'],
  ['another refusal', { status: 403, code: 'ERR_IN_COOLDOWN' }, 'network'],
  ['a service that is down', 'cut' as const, 'network'],
])('tells %s apart, and knows nobody then', async (_, fault, reason) => {
  const { net, alice } = await namesOnNetwork()
  for (const path of ['/v1/username/release', '/v1/search', '/v1/resolve']) {
    net.faults.on({ path }, fault)
  }
  expect(await alice.releaseUsername()).toEqual({ ok: false, reason })
  await expect(alice.searchIdentity('a')).rejects.toThrow()
  expect(await alice.resolveIdentity('a')).toBeNull()
})
