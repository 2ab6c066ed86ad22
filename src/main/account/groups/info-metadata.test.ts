import type { MyGroup } from '@quorl/app-core/domains/group'
import { expect, it, vi } from 'vitest'
import { createInfoMetadata } from './info-metadata.ts'

const OWNER = `did:vq:${'a1'.repeat(16)}`
const stay = (joinedAt = 5): MyGroup => ({ groupId: 'g', role: 'owner', joinedAt })
const meta = (metaVersion: number, confirmJoin = false) => ({
  metaVersion,
  confirmJoin,
  ownerDid: OWNER,
})

it('takes nothing older than it knows, and tells only of what is new', () => {
  const info = createInfoMetadata()
  const told = vi.fn()
  info.subscribe(told)
  const membership = stay()
  info.record(membership, meta(3, true))
  info.record(membership, meta(3, true))
  expect(() => info.record(membership, meta(2))).toThrow('ERR_GROUP_INFO_STALE')
  expect(() => info.record(stay(), meta(2))).toThrow('ERR_GROUP_INFO_STALE')
  expect(info.details(membership)).toMatchObject({ version: 3, confirmJoin: true })
  expect(told).toHaveBeenCalledTimes(1)
})

it('goes on without an answer, but not without the group, until that is read again', () => {
  const info = createInfoMetadata()
  const membership = stay()
  info.record(membership, meta(1))
  info.readFailed(membership, 'ERR_GROUP_INFO_LOAD')
  expect(info.details(membership, true)).toMatchObject({ version: 1 })
  expect(() => info.details(membership)).toThrow('ERR_GROUP_INFO_LOAD')
  info.readFailed(membership, 'ERR_GROUP_NOT_FOUND')
  info.readFailed(membership, 'ERR_GROUP_INFO_LOAD')
  expect(() => info.details(membership, true)).toThrow('ERR_GROUP_NOT_FOUND')
  info.record(membership, meta(1))
  expect(info.details(membership)).toMatchObject({ version: 1 })
})

it('knows what an owner has decided from an earlier record of the same stay, and of no other', () => {
  const info = createInfoMetadata()
  info.record(stay(), meta(1, true))
  expect(info.details(stay())).toBeUndefined()
  expect(info.earlierDetails(stay(), OWNER)).toMatchObject({ version: 1, confirmJoin: true })
  expect(info.earlierDetails(stay(6), OWNER)).toBeUndefined()
  info.setAdmitted(stay(), false)
  expect(info.earlierDetails(stay(), OWNER)).toBeUndefined()
})
