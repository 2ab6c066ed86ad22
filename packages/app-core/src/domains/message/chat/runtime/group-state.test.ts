import { beforeEach, expect, it, vi } from 'vitest'
import { bytesToHex, groupAddr, hexToBytes } from '../../../../lib/index.ts'
import type { DeviceSession } from '../../../identity/device/index.ts'
import { quiet } from '../receive/testing/scenes.ts'
import { createConversationClocks } from '../send/index.ts'
import { memoryStorage } from '../session/testing/storage.ts'
import { createGroupState } from './group-state.ts'

beforeEach(quiet)

const OWN = 'ab'.repeat(16)
const GROUP = '9c'.repeat(16)

function groups() {
  const { kv } = memoryStorage()
  const session = { did: `did:vq:${OWN}` } as DeviceSession
  const done: string[] = []
  const step = async (name: string) => {
    await new Promise(setImmediate)
    done.push(name)
  }
  const ports = {
    ...createConversationClocks({ chatKv: () => kv }),
    chatKv: () => kv,
    session: () => session,
    serverTimeNow: () => 1_000,
    keyRecoveryGate: { clear: vi.fn(), reset: vi.fn() },
    setGroupRecovering: vi.fn(),
    cachedGroupMembers: () => [
      { memberRef: `did:vq:${OWN}`, status: 'left', joinedEpoch: 1 },
      { memberRef: `did:vq:${'cd'.repeat(16)}`, status: 'active', joinedEpoch: 2 },
      { memberRef: `did:vorlink:${OWN}`, status: 'active', joinedEpoch: 3 },
    ],
    firstReadableEpoch: ({
      joinedEpoch,
    }: {
      joinedEpoch: number
      memberRef: string
      status: string
    }) => joinedEpoch,
    checkPrivacyMembership: () => step('check'),
    refreshGroupSubs() {},
    sendPrivacyKeyReq: async () => {},
    pullGroup: async () => {},
    upgradeLegacyAnnouncement: () => step('upgrade'),
    serveGroupKey: (_: string, did: string) => step(did),
    broadcastGroupSystem: async (_: string, text: string) => done.push(text),
  }
  return { kv, ports, done, ...createGroupState(ports) }
}

it('ends every subscription, although one of them fails', () => {
  const { groupSubs, releaseGroupSubscriptions } = groups()
  const end = vi.fn().mockThrowOnce(new Error('closed'))
  groupSubs.set('a', end).set('b', end)
  releaseGroupSubscriptions()
  expect([end.mock.calls.length, groupSubs.size]).toEqual([2, 0])
})

it('forgets since when a key was missing, and tells only who saw it missing', async () => {
  const { kv, ports, keyRecovery, clearKeyRecovery } = groups()
  const key = `gkrecover.since.${OWN}.${GROUP}`
  await kv.set(key, 1)
  clearKeyRecovery(GROUP)
  expect([await kv.get(key), ports.setGroupRecovering.mock.calls]).toEqual([null, []])
  keyRecovery.set(GROUP, { since: 1, rounds: 1 })
  clearKeyRecovery(GROUP)
  expect(ports.setGroupRecovering.mock.calls).toEqual([[GROUP, false]])
  expect(ports.keyRecoveryGate.clear).toHaveBeenCalledWith(`${OWN}:${GROUP}`)
})

it('reads from the epoch in which the account last came in', () => {
  expect(groups().groupFirstReadable(GROUP)).toBe(3)
})

it("sorts a reply behind the others' messages, and is not moved by its own", async () => {
  const { ports, absorbGroupHlc } = groups()
  absorbGroupHlc(GROUP, { l: 9_000, c: 0 }, true)
  absorbGroupHlc(GROUP, { l: 5_000, c: 0 }, false)
  const address = bytesToHex(groupAddr(hexToBytes(GROUP)))
  expect(await ports.advanceSendHlc(address, 1_000)).toEqual({ l: 5_000, c: 2 })
})

it('announces new members when the last of them has the keys', async () => {
  const { done, admitMembers } = groups()
  await admitMembers(GROUP, [{ did: 'carol' }, { did: 'dave' }], 'welcome')
  await admitMembers(GROUP, [{ did: 'erin' }])
  expect(done).toEqual(['upgrade', 'carol', 'dave', 'welcome', 'upgrade', 'erin'])
})

it('checks the memberships once for all who ask meanwhile', async () => {
  const { done, reconcilePrivacyMembership } = groups()
  await Promise.all([reconcilePrivacyMembership(), reconcilePrivacyMembership()])
  expect(done).toEqual(['check'])
})
