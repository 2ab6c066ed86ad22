/*
 * Runs a whole service network per test and talks to it over HTTP, as a client would. The tests
 * sign bodies with a simulated phone account, post them, and compare status and code, sometimes
 * also the network's state behind them. They cover proofs of identity, repeated requests, injected
 * faults, and the order and use of stored records.
 */
import { expect, it, onTestFinished } from 'vitest'
import type { RequestAction } from '../faults.ts'
import type { Json } from '../lib/json.ts'
import { startServiceNetwork } from '../network.ts'
import type { PhoneAccount } from '../state.ts'
import { post, signedBody, wire } from '../testing/store-client.ts'

const NOW = 1_700_000_000_000
const MINUTE = 60_000

/**
 * The network reads `clock.now` at each call, so a test moves time by assigning to it. Otherwise
 * time stands still at `NOW`.
 */
async function network() {
  const clock = { now: NOW }
  const net = await startServiceNetwork({ now: () => clock.now })
  onTestFinished(net.close)
  const alice = net.phone.createAccount()
  const ask = (path: string, body: Json) => post(net.services.storeSwarm0Url, path, body)
  return { net, clock, alice, ask }
}

/**
 * `change` goes in before signing, so the signature covers it. Spreading over the result instead
 * alters a body that is already signed.
 */
const listBlocks = (account: PhoneAccount, change: Json = {}) => {
  const fields = { ownerDid: wire(account.did), timestamp: String(NOW), ...change }
  return signedBody(account, 'blocks-list:v1 ownerDid timestamp', fields)
}

// The expected codes follow the order of the checks: grant, signature, time, then ownership.
// Another `ownerDid` or an old time is properly signed and fails later; six minutes exceeds the
// window of five. The changed time lies one millisecond off, well inside the window, so the
// signature alone refuses it.
it.each<[string, number, string | undefined, (alice: PhoneAccount, bob: PhoneAccount) => Json]>([
  ['its own account', 200, undefined, (alice) => listBlocks(alice)],
  [
    'another account',
    403,
    'ERR_FORBIDDEN',
    (alice, bob) => listBlocks(alice, { ownerDid: wire(bob.did) }),
  ],
  [
    'a time long ago',
    401,
    'ERR_REPLAY_SUSPECTED',
    (alice) => listBlocks(alice, { timestamp: String(NOW - 6 * MINUTE) }),
  ],
  [
    'a changed time',
    401,
    'ERR_GRANT_INVALID',
    (alice) => ({ ...listBlocks(alice), timestamp: String(NOW + 1) }),
  ],
  [
    "another account's grant",
    401,
    'ERR_GRANT_INVALID',
    (alice, bob) => ({ ...listBlocks(alice), grant: listBlocks(bob).grant }),
  ],
  [
    'a grant for another key',
    401,
    'ERR_GRANT_INVALID',
    (alice, { signer }) => listBlocks({ ...alice, signer }),
  ],
  ['no proof', 400, 'ERR_BAD_REQUEST', (alice) => ({ ownerDid: wire(alice.did) })],
])('judges a signed request with %s', async (_, status, code, build) => {
  const { net, alice, ask } = await network()
  const reply = await ask('/v1/blocks/list', build(alice, net.phone.createAccount()))
  expect([reply.status, reply.body.code]).toEqual([status, code])
})

it('tells a revoked account from a revoked device', async () => {
  const { net, alice, ask } = await network()
  const state = net.state.accounts.get(alice.did)
  const [device] = state?.devices.values() ?? []
  if (!state || !device) throw new Error('the phone has no device')

  // The state is edited directly. The account's flag is checked before its devices, so once both
  // are set the account's code is the one returned.
  device.revoked = true
  expect((await ask('/v1/blocks/list', listBlocks(alice))).body.code).toBe('ERR_GRANT_INVALID')
  state.revoked = true
  expect((await ask('/v1/blocks/list', listBlocks(alice))).body.code).toBe('ERR_DID_REVOKED')
  // This lookup carries no grant, so it still answers for a revoked account and reports it as not
  // valid.
  const account = await ask('/v1/users/account-ik', { did: wire(alice.did) })
  expect(account.body).toEqual({ accountIkPub: expect.any(String), valid: false })
})

it('applies a write once whose reply is lost, and answers it when it comes again', async () => {
  const { net, clock, alice, ask } = await network()
  const put = (version: number, mark: boolean) =>
    signedBody(alice, 'settings-put:v1 ownerDid settings.version timestamp', {
      ownerDid: wire(alice.did),
      settings: { notifyOn: mark, version: String(version) },
      timestamp: String(clock.now),
    })
  // The request is applied and then the connection breaks, so the client can't tell whether its
  // write took place.
  const fault = net.faults.on({ path: '/v1/settings/put', times: 1 }, 'cut-after-applying')

  await expect(ask('/v1/settings/put', put(1, true))).rejects.toThrow()
  expect(fault.hits).toBe(1)
  // The clock has not moved, so the retry repeats the first request and gets the reply that was
  // lost, not a version conflict.
  expect((await ask('/v1/settings/put', put(1, true))).status).toBe(200)

  clock.now++
  // This body has another mark and another time, so no remembered reply fits and the version check
  // runs: a second version 1 is stale, and the first value stays.
  const other = await ask('/v1/settings/put', put(1, false))
  expect([other.status, other.body.code]).toEqual([412, 'ERR_STALE_VERSION'])
  expect(net.state.accounts.get(alice.did)?.settings).toEqual({ notifyOn: true, version: '1' })
})

// The actions replace the answer, rewrite the reply, or edit the request before it is handled.
// Deleting `did` does not keep the fault from matching, because the account is determined
// beforehand.
it.each<[string, RequestAction, number, string]>([
  ['a refusal', { status: 503, code: 'ERR_BUSY' }, 503, '{"code":"ERR_BUSY","message":"a fault"}'],
  ['a page of some proxy', { body: '<html>' }, 200, '<html>'],
  ['a changed reply', { reply: (reply) => ({ ...reply, valid: false }) }, 200, '"valid":false'],
  ['a changed request', { before: (body) => delete body.did }, 400, 'did is missing'],
])('gives %s once where a test wants it', async (_, action, status, text) => {
  const { net, alice } = await network()
  net.faults.on({ path: '/v1/users/account-ik', account: alice.did, times: 1 }, action)
  const ask = async ({ did }: PhoneAccount) => {
    const body = JSON.stringify({ did: wire(did) })
    const url = `${net.services.storeSwarm0Url}/v1/users/account-ik`
    const reply = await fetch(url, { method: 'POST', body })
    return [reply.status, await reply.text()]
  }

  // The fault is bound to one account, so a request about another neither meets it nor uses up its
  // single hit.
  expect((await ask(net.phone.createAccount()))[0]).toBe(200)
  const [struck, reply] = await ask(alice)
  expect([struck, reply]).toEqual([status, expect.stringContaining(text)])
  expect((await ask(alice))[1]).toContain('"valid":true')
})

it('dates its answers by its own clock, refusals too, each in the form of its service', async () => {
  const { net } = await network()
  const refusals = []
  // The unfinished JSON is refused before either operation runs. The first service answers with a
  // flat record, the second nests it under `error`.
  for (const path of ['/v1/devices', '/v1/resolve']) {
    const response = await fetch(net.services.nameBaseUrl + path, { method: 'POST', body: '[' })
    expect(response.headers.get('date')).toBe('Tue, 14 Nov 2023 22:13:20 GMT')
    refusals.push(await response.json())
  }
  const code = 'ERR_BAD_REQUEST'
  expect(refusals).toMatchObject([{ code }, { error: { code } }])
})

// The signed block bodies contain no timestamp, so the second put is identical to the first. It
// has to be applied afresh: a remembered reply would leave the list empty after the removal.
it('lets a block be set, lifted and set again by the same bytes', async () => {
  const { net, alice, ask } = await network()
  const peer = net.phone.createAccount()
  const entry = { ownerDid: wire(alice.did), blockedDid: wire(peer.did) }
  const put = signedBody(alice, 'block-put:v1 entry.ownerDid entry.blockedDid', { entry })
  const remove = signedBody(alice, 'block-remove:v1 ownerDid blockedDid', entry)

  await ask('/v1/blocks/put', put)
  await ask('/v1/blocks/remove', remove)
  await ask('/v1/blocks/put', put)

  const { body } = await ask('/v1/blocks/list', listBlocks(alice))
  expect(body).toEqual({ entries: [{ blockedDid: wire(peer.did), createdAt: String(NOW) }] })
})

it('hands out each one-time prekey once', async () => {
  const { alice, ask } = await network()
  const take = async () => {
    const { body } = await ask('/v1/users/prekey-bundle', { did: wire(alice.did) })
    const [device] = body.devices as { oneTimePrekey?: { pub: string } }[]
    return device?.oneTimePrekey?.pub
  }
  const keys = [await take(), await take(), await take(), await take(), await take()]
  // Five different values with the last undefined mean four distinct keys, after which the supply
  // is empty.
  expect(new Set(keys).size).toBe(5)
  expect(keys.at(-1)).toBeUndefined()
})

it('gives a changed preference its new place in the order of changes', async () => {
  const { alice, ask } = await network()
  // A description raises the layout to version 2 and is appended to the signed fields; without
  // one, version 1 is signed.
  const put = (address: number, version: number, extra: Json = {}) =>
    ask(
      '/v1/conv-prefs/put',
      signedBody(
        alice,
        `conv-pref-put:v${'encryptedGroupDescription' in extra ? 2 : 1} ownerDid pref.sessionAddr pref.version timestamp${
          'encryptedGroupDescription' in extra ? ' pref.encryptedGroupDescription' : ''
        }`,
        {
          ownerDid: wire(alice.did),
          pref: { sessionAddr: Buffer.alloc(32, address).toString('base64'), version, ...extra },
          timestamp: String(NOW),
        },
      ),
    )
  const list = async (sinceOwnerSeq: string, more: Json = {}) => {
    const fields = { ownerDid: wire(alice.did), sinceOwnerSeq, timestamp: String(NOW), ...more }
    const layout = 'conv-pref-list:v1 ownerDid sinceOwnerSeq timestamp'
    return (await ask('/v1/conv-prefs/list', signedBody(alice, layout, fields))).body
  }
  // The writes take places 1, 2 and 3. The third concerns the first address again, which moves
  // from place 1 to 3, so the list runs 2, 3.
  await put(1, 1, { encryptedGroupDescription: 'bm90ZQ==' })
  await put(2, 1)
  await put(1, 2, { pinned: true })

  const first = await list('0', { limit: 1 })
  expect(first).toMatchObject({ prefs: [{ ownerSeq: '2' }], reachedEnd: false, maxOwnerSeq: '3' })
  const rest = await list('0', { limit: 1, cursor: first.nextCursor })
  // The second write for this address sent no description, yet the earlier one is kept beside the
  // new `pinned`.
  expect(rest).toMatchObject({
    prefs: [{ ownerSeq: '3', pinned: true, encryptedGroupDescription: 'bm90ZQ==' }],
    reachedEnd: true,
  })
  // `sinceOwnerSeq` is exclusive: asking from 3, the highest place, gives nothing.
  expect((await list('3')).prefs).toEqual([])
})
