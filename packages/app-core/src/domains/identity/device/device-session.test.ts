/*
 * Exercises the device manager against a local service network and an in-memory disk whose secrets
 * and preferences the tests read and alter directly. Passing the same disk to `install` again
 * plays a restart: storage stays, while the manager starts anew. Covered are the move of the old
 * single record, deletion, the save listeners, the check of stored records and the installation
 * tag.
 */
import { type ServiceNetwork, startServiceNetwork } from '@quorl/dev-network'
import { beforeAll, describe, expect, it } from 'vitest'
import { createInstallTag, type DeviceSession, sessionAuthorizes } from './index.ts'
import { install } from './testing/installation.ts'

/**
 * The key of the old single record. A slot's key is this text, a dot and the account's hex.
 */
const LEGACY = 'device.session.v1'
const CURRENT = 'device.session.current'

let net: ServiceNetwork
beforeAll(async () => {
  net = await startServiceNetwork()
  // Vitest runs a function returned from `beforeAll` as the teardown.
  return net.close
})

/**
 * The identity key comes from a second account, not from the owner of `did`. That is enough here,
 * since `sessionAuthorizes` compares fields and verifies no signature.
 */
async function sessionOf(did = net.phone.createAccount().did): Promise<DeviceSession> {
  const { ik } = net.phone.createAccount()
  return (await install(net).enrollment.buildFirstDevice(ik, did)).session
}

describe('the record of an installation from earlier times', () => {
  it('becomes the device in use where there is none', async () => {
    const { disk, device } = install(net)
    const session = await sessionOf()
    disk.secrets.set(LEGACY, JSON.stringify(session))

    expect(await device.loadDeviceSession()).toEqual(session)
    // `slice(7)` cuts off `did:vq:`. The old key is gone and the slot is the only secret left.
    expect([...disk.secrets.keys()]).toEqual([`${LEGACY}.${session.did.slice(7)}`])
  })

  it('yields to a device that the account has here since', async () => {
    const { disk, device } = install(net)
    const session = await sessionOf()
    await device.saveDeviceSession(session)
    // Without the pointer and with an old record beside the slot, the migration has to choose
    // between two devices of one account.
    disk.preferences.delete(CURRENT)
    disk.secrets.set(LEGACY, JSON.stringify(await sessionOf(session.did)))

    const { device: restarted } = install(net, disk)
    expect(await restarted.deviceSessionForDid(session.did)).toEqual(session)
    // The old record is dropped, and reading by account has not put the device into use: the
    // pointer is still absent.
    expect([disk.preferences.has(CURRENT), disk.secrets.has(LEGACY)]).toEqual([false, false])
  })

  it('stays where it is no whole device', async () => {
    const { disk, device } = install(net)
    // A record without its identity key is neither moved nor deleted.
    const { ikPub: _, ...session } = await sessionOf()
    disk.secrets.set(LEGACY, JSON.stringify(session))
    expect(await device.loadDeviceSession()).toBeNull()
    expect([...disk.secrets.keys()]).toEqual([LEGACY])
  })
})

describe('deleting a device', () => {
  it('waits for what belongs to its identity key, and leaves nothing of it', async () => {
    const { disk, device } = install(net)
    const session = await sessionOf()
    await device.saveDeviceSession(session)
    // Upkeep runs before the deletion, so the check for an empty disk also covers whatever it may
    // have stored.
    await device.maybeRotateSpk(session)
    const seen: unknown[] = []
    const beforeRemove = async (ikPub: string | null) => {
      seen.push(ikPub, disk.secrets.size)
    }

    await device.clearDeviceSessionForDid(session.did, { strict: true, beforeRemove })
    await device.clearDeviceSessionForDid(session.did, { strict: true, beforeRemove })

    // The first run sees the identity key while the one secret still exists. The second finds no
    // slot, and its hook is called all the same, with null and nothing stored.
    expect(seen).toEqual([session.ikPub, 1, null, 0])
    expect([disk.secrets.size, disk.preferences.size]).toEqual([0, 0])
  })

  it('does not touch the keys when what belongs to them is still there', async () => {
    const { device } = install(net)
    const session = await sessionOf()
    await device.saveDeviceSession(session)
    const beforeRemove = () => Promise.reject(new Error('busy'))

    // Without `strict` the rejected hook is only logged, so this call resolves; the strict one
    // below rejects. The device survives both.
    await device.clearDeviceSessionForDid(session.did, { beforeRemove })
    await expect(
      device.clearDeviceSessionForDid(session.did, { beforeRemove, strict: true }),
    ).rejects.toThrow('busy')
    expect(await device.loadDeviceSession()).toEqual(session)
  })

  it('refuses a slot that holds the device of another account', async () => {
    const { disk, device } = install(net)
    const session = await sessionOf()
    const { did } = net.phone.createAccount()
    // Puts a valid session under the key of a different account, which `beforeRemove` must not
    // mistake for that account's device.
    disk.secrets.set(`${LEGACY}.${did.slice(7)}`, JSON.stringify(session))
    const deletion = device.clearDeviceSessionForDid(did, {
      strict: true,
      beforeRemove: async () => {},
    })
    await expect(deletion).rejects.toThrow('ERR_DEVICE_SESSION_IDENTITY')
    expect(disk.secrets.size).toBe(1)
  })
})

it('tells of every save, also when one listener fails', async () => {
  const { device } = install(net)
  const session = await sessionOf()
  const heard: DeviceSession[] = []
  device.subscribeDeviceSessionSaved(() => {
    throw new Error('listener')
  })
  device.subscribeDeviceSessionSaved((saved) => heard.push(saved))
  await device.saveDeviceSession(session)
  await device.activateDeviceSession(session.did)
  // The failing listener does not keep the next one from hearing the session. The epoch is 1 and
  // not 2, because activation is no save.
  expect([heard, device.deviceSessionEpoch()]).toEqual([[session], 1])
})

it.each<[string, boolean, (session: DeviceSession) => object | null]>([
  ['a whole device', true, (session) => session],
  ['one without one-time prekeys', true, (session) => ({ ...session, opks: [] })],
  ['nothing', false, () => null],
  ['one that lacks a secret key', false, (session) => ({ ...session, spkSk: '' })],
  [
    'one whose prekey lacks its secret',
    false,
    (session) => ({ ...session, opks: [{ pub: 'aa' }] }),
  ],
  [
    'one whose grant names another signer',
    false,
    (session) => ({ ...session, grant: { ...session.grant, signerPub: 'aa' } }),
  ],
])('takes %s for the account: %s', async (_, expected, change) => {
  const session = await sessionOf()
  expect(sessionAuthorizes(change(session) as DeviceSession | null, session.did)).toBe(expected)
  // The same account in its other spelling is refused: the stored `did` is compared as text, not
  // by its hex.
  expect(sessionAuthorizes(session, session.did.replace('vq', 'vorlink'))).toBe(false)
})

describe('the tag of an installation', () => {
  const { installTagB64, computeInstallTag } = createInstallTag({
    getInstallDeviceId: async () => 'FF'.repeat(16),
  })

  it.each([
    'did:vq:0123456789abcdef0123456789abcdef',
    'did:vorlink:01234567-89AB-CDEF-0123-456789ABCDEF',
  ])('is the same for every spelling of an account: %s', async (did) => {
    // From Python's hashlib.
    expect(await installTagB64(did)).toBe('rh4W7HetIJ3/R34uYz12+8baDdNuUZYLqOO+lin9ca0=')
  })

  it('needs whole ids', () => {
    // 31 hex digits come out as 15 bytes, while the install id's 32 digits give the 16 that are
    // wanted. The error is thrown synchronously, hence the wrapping function.
    expect(() => computeInstallTag(`did:vq:${'a'.repeat(31)}`, 'ff'.repeat(16))).toThrow(
      'installTag: want a 16-byte DID and install id, got 15 and 16',
    )
  })
})
