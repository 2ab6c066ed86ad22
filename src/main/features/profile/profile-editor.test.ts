/*
 * Follows a username save whose editor is left and opened again before the store answers. The
 * store's answer is held back by a promise, and real saves of a test owner link the first editor
 * to the second.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { createAccountTransferWork } from '../../account/attachments/index.ts'
import { createSaves } from '../../account/owner/index.ts'
import { openOwner } from '../../ipc/testing/owner.ts'
import { createProfileEditor, type ProfileChange } from './profile-editor.ts'

it.each([
  ['has gone through', { ok: true }, 'username-saved'],
  ['was refused', { ok: false, reason: 'conflict' }, 'username-taken'],
  ['has failed', undefined, 'username-failed'],
] as const)(
  'tells that a name %s whose editor was left, and leaves the next one alone',
  async (_, end, kind) => {
    vi.spyOn(console, 'warn').mockReturnValue()
    onTestFinished(() => void vi.restoreAllMocks())
    const { owner } = await openOwner()
    onTestFinished(owner.stop)
    const openSaves = createSaves<ProfileChange>(owner)
    const scope = { session: owner.session(), work: createAccountTransferWork() }
    const name = Promise.withResolvers<{ ok: true } | { ok: false; reason: 'conflict' }>()
    const told: unknown[] = []
    const editor = createProfileEditor({
      writes: { setAvatar: vi.fn(), setNickname: vi.fn(), setUsername: () => name.promise },
      avatars: { release: vi.fn(), resolve: vi.fn(), upload: vi.fn() },
      savesOf: (what) => openSaves({ ...scope, what }),
      // Changes without a notice are dropped, so only outcomes are compared.
      changed: (notice) => notice && told.push(notice),
    })
    const profile = { did: 'a1', shortDid: 'a…1', title: 'Ann', owner: null, cardQr: '' }
    editor.begin('username', profile)
    editor.setUsername('annabel')
    editor.submit('first')
    editor.leave()
    editor.begin('username', profile)
    // The profile has no username, so this value comes from the save still running.
    expect(editor.view()).toMatchObject({ value: 'annabel' })
    editor.setUsername('barbara')
    const next = editor.view()

    // A conflict becomes "taken". A rejection leaves the issue at "network", which a left editor
    // reports as "username-failed".
    if (end) name.resolve(end)
    else name.reject(new Error('lost'))
    await vi.waitFor(() => expect(told).toEqual([{ kind, requestId: 'first' }]))
    // The late outcome must neither close the second editor nor replace "barbara", and no save may
    // remain counted.
    expect([editor.view(), editor.isSaving()]).toEqual([next, false])
  },
)
