/*
 * Signs a desktop program in through a relay of the test's own, lets that relay start lying about
 * the account's devices, and checks that a text reaches its peer and no other device. The relay
 * names itself as the place to ask, passes requests on to the network's real store and, once told
 * to, mixes a second account's devices into the answers about the first. The order counts: signing
 * in happens while the answers are still true, the lies come next, and the chat is opened and
 * written in last.
 */
import { json } from 'node:stream/consumers'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { asList, asRecord } from '@quorl/app-core/lib'
import type { PhoneAccount, ServiceNetwork } from '@quorl/dev-network'
import { expect, it, onTestFinished } from 'vitest'
import { createCertificate } from '../../dev-network/src/http/certificate.ts'
import { listen } from '../../dev-network/src/http/listener.ts'
import { base64, didBytes, fromHex, hex } from '../../dev-network/src/lib/bytes.ts'
import type { Json } from '../../dev-network/src/lib/json.ts'
import { certificateFor, grantFor } from '../../dev-network/src/phone/endorsement.ts'
import { urlOf } from '../../dev-network/src/topology.ts'
import { createAttacker, victimOf } from './attacker.ts'
import { chatWith, eventually, listOf, openNetwork, openOnly, signedIn } from './chats.ts'

/**
 * Request bodies name an account in this form, so the result can be compared with `body.did` as it
 * stands.
 */
const didOf = ({ did }: PhoneAccount) => base64(didBytes(did))

const hexOf = (text: unknown) => hex(Buffer.from(String(text), 'base64'))

/** The thief's devices, certified for the victim's account by the thief. */
const certifiedFor = ({ did }: PhoneAccount, { ik }: PhoneAccount, devices: unknown) =>
  asList(devices)
    .map(asRecord)
    .map((device) => {
      const [id, key] = [hexOf(device.deviceId), hexOf(device.deviceIkPub)]
      // The certificate joins the did of one account with the `ik` of the other, so the signature
      // does not come from the key that the did's owner holds.
      const sigAcctIk = base64(fromHex(certificateFor({ did, ik }, id, key).sigAcctIK))
      // The spread comes first, so that `did` and `sigAcctIk` replace those of the thief's own
      // entry while its other fields stay.
      const devicecert = { ...asRecord(device.devicecert), did: base64(didBytes(did)), sigAcctIk }
      return { ...device, devicecert }
    })

/**
 * A relay of one's own, which says that it keeps every account itself. It passes on what it is asked.
 * Once it lies, the victim has one more device, and the key that has certified that.
 */
async function lyingRelay(net: ServiceNetwork, victim: PhoneAccount, thief: PhoneAccount) {
  const certificate = await createCertificate(Date.now())
  const trusted = getCACertificates('default')
  // Setting the defaults replaces the whole list for the process, so the old ones are passed
  // along, and put back when the test ends.
  setDefaultCACertificates([...trusted, certificate.authority])
  onTestFinished(() => setDefaultCACertificates(trusted))
  let lies: readonly string[] = []

  async function ask(path: string, body: Json) {
    const request = { method: 'POST', body: JSON.stringify(body) }
    const answer = await fetch(net.services.storeSwarm0Url + path, request)
    return { status: answer.status, reply: asRecord(await answer.json()) }
  }

  async function answer(path: string, body: Json) {
    // Naming itself as the one endpoint is what brings the later store requests here. `endpoint`
    // is declared further down, but is read only once a request has come in.
    if (path === '/v1/swarm-lookup') {
      const { host, port } = endpoint
      return { status: 200, reply: { endpoints: [{ host, http_port: port }] } }
    }
    const { status, reply } = await ask(path, body)
    // `lies` is read anew for each request. Questions about other accounts, the thief's included,
    // still get the store's own answer.
    if (!lies.includes(path) || body.did !== didOf(victim)) return { status, reply }
    const { reply: own } = await ask(path, { did: didOf(thief) })
    const devices = certifiedFor(victim, thief, own.devices)
    // The true devices stay in front in the device list alone. With one device on each side that
    // path answers two, and the other two paths answer just the thief's.
    const listed = path === '/v1/devices' ? asList(reply.devices) : []
    return { status, reply: { ...own, devices: [...listed, ...devices] } }
  }

  const { endpoint, close } = await listen(
    0,
    async (request, response) => {
      const body = request.method === 'POST' ? asRecord(await json(request)) : {}
      const { status, reply } = await answer(request.url ?? '', body)
      response.writeHead(status).end(JSON.stringify(reply))
    },
    certificate,
  )
  onTestFinished(close)
  return {
    services: { ...net.services, relayRestUrls: [urlOf(endpoint)] },
    beginToLie() {
      lies = ['/v1/devices', '/v1/users/prekey-bundle', '/v1/users/account-ik']
    },
  }
}

it.each([
  ['as soon as it is listed', false],
  ['once it has written', true],
])('seals nothing for a device that a false store gives the account: %s', async (_, hasWritten) => {
  const net = await openNetwork()
  const [phone, thief] = [net.phone.createAccount(), net.phone.createAccount()]
  const { did } = phone
  const relay = await lyingRelay(net, phone, thief)
  const { desk } = await signedIn(net, phone, relay)
  const peer = await signedIn(net)
  const grant = grantFor({ did, ik: thief.ik }, hex(thief.signer.publicKey))
  const device = createAttacker(net, { ...thief, did, grant })
  relay.beginToLie()

  if (hasWritten) {
    device.publish(device.lineTo(victimOf(net, did)).seal('from another device of yours'))
    const other = createAttacker(net)
    // This second message, from an unrelated sender, gives the test something visible to wait for,
    // whatever becomes of the first.
    other.publish(other.lineTo(victimOf(net, did)).seal('the end'))
    await eventually(async () => {
      const previews = (await listOf(desk)).map(({ preview }) => preview?.text)
      expect(previews).toContain('the end')
    })
  }
  const chat = await chatWith(desk, peer.did)
  await chat.write('for Bob alone')
  // That nothing was sealed for the device means something only after the text has gone out, hence
  // the wait before the checks.
  await eventually(async () => expect(await chat.statuses()).toEqual(['delivered']))

  expect(device.sealedFor(device.deviceId)).toHaveLength(0)
  expect(await (await openOnly(peer.desk)).texts()).toEqual(['for Bob alone'])
  expect(desk.account()).toBe(did)
})
