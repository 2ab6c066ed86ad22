/*
 * Exercises the factory for group creation forms against an owner opened for the test.
 * `openFactories` wires that owner to avatar stubs and to an optional creation port, and stops it
 * when the test ends. One test closes a form while its creation waits for the account's turn; the
 * other leaves the creation port out.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { createFormAvatars, createGroupAvatarHost } from '../../account/avatars/index.ts'
import type { GroupCreationPort } from '../../account/groups/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import { openOwner } from '../../ipc/testing/owner.ts'
import { groupFormFactories } from './form-resources.ts'

async function openFactories(creation?: GroupCreationPort) {
  const { owner } = await openOwner()
  onTestFinished(owner.stop)
  const host = createGroupAvatarHost({
    pickSquare: async () => null,
    pickOriginal: async () => null,
  })
  const factories = groupFormFactories({
    owner,
    avatars: createFormAvatars({ owner, host, upload: async () => 'avatar/1' }),
    creationOf: () => creation,
  })
  return { owner, session: owner.session(), factories }
}

it('makes no group for a form that is closed', async () => {
  const submit = vi.fn(async () => 'c1')
  const { owner, session, factories } = await openFactories({
    newGroupId: () => 'g1',
    contacts: async () => [],
    watchContacts: () => () => {},
    submit,
  })
  let isOpen = true
  function assertForm(): void {
    if (!isOpen) throw new DesktopSessionError('ERR_STALE_SESSION')
  }
  const { groupId, data } = factories.create(7, { session, kind: 'privacy' }, assertForm)
  const group = {
    groupId,
    kind: 'privacy',
    name: 'A',
    selectedContactIds: [],
    retry: false,
  } as const
  // A creation on an open form goes through, which accounts for the one `submit` call expected at
  // the end.
  expect(await data.create(group)).toBe('c1')

  const { promise, resolve } = Promise.withResolvers<void>()
  // This unresolved work holds the account's turn, so `create` has to wait behind it. Were
  // `resolve` called well before `isOpen` changes, the waiting creation could still find the form
  // open.
  const working = owner.use(session, () => promise)
  const creating = data.create(group)
  isOpen = false
  resolve()

  await working
  await expect(creating).rejects.toThrow('ERR_STALE_SESSION')
  expect(submit).toHaveBeenCalledOnce()
})

it('opens no form where the account has no groups', async () => {
  const { session, factories } = await openFactories()
  expect(() => factories.create(7, { session, kind: 'group' }, () => {})).toThrow(
    'ERR_CAPABILITY_UNAVAILABLE',
  )
})
