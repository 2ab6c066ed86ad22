import { expect, it, vi } from 'vitest'
import { createFormAvatars, createGroupAvatarHost } from '../../account/avatars/index.ts'
import type { GroupCreationPort } from '../../account/groups/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import { openOwner } from '../../ipc/testing/owner.ts'
import { groupFormFactories } from './form-resources.ts'

const GROUP = {
  groupId: 'g1',
  kind: 'privacy',
  name: 'A',
  selectedContactIds: [],
  retry: false,
} as const

async function openFactories(creation?: GroupCreationPort) {
  const { owner } = await openOwner()
  const host = createGroupAvatarHost({
    pickSquare: async () => null,
    pickOriginal: async () => null,
  })
  const avatars = createFormAvatars({ owner, host, upload: async () => 'avatar/1' })
  const factories = groupFormFactories({
    owner,
    avatars,
    creationOf: () => creation,
    infoOf: () => undefined,
  })
  return { owner, session: owner.session(), factories }
}

it('makes no group for a form that was closed while it waited for its turn', async () => {
  const submit = vi.fn(async () => 'c1')
  const { owner, session, factories } = await openFactories({
    newGroupId: () => 'g1',
    contacts: async () => [],
    watchContacts: () => () => {},
    submit,
  })
  let isOpen = true
  const { data } = factories.create(7, { session, kind: 'privacy' }, () => {
    if (!isOpen) throw new DesktopSessionError('ERR_STALE_SESSION')
  })
  expect(await data.create(GROUP)).toBe('c1')

  const { promise, resolve } = Promise.withResolvers<void>()
  const working = owner.use(session, () => promise)
  const waiting = data.create(GROUP)
  isOpen = false
  resolve()

  await working
  await expect(waiting).rejects.toThrow('ERR_STALE_SESSION')
  expect(submit).toHaveBeenCalledOnce()
})

it('opens no form where the account has no groups', async () => {
  const { session, factories } = await openFactories()
  expect(() => factories.create(7, { session, kind: 'group' }, () => {})).toThrow(
    'ERR_CAPABILITY_UNAVAILABLE',
  )
  expect(() => factories.info(7, { session, conversationId: 'c1' }, () => {})).toThrow(
    'ERR_CAPABILITY_UNAVAILABLE',
  )
})
