import { expect, it, vi } from 'vitest'
import { createProfileEditor } from './profile-editor.ts'

it.each([
  ['has gone through', { ok: true }, [{ kind: 'username-saved', requestId: 'first' }]],
  ['was refused', { ok: false, reason: 'conflict' }, []],
  ['has failed', undefined, []],
] as const)(
  'leaves the next editor alone when a name that was left %s',
  async (_, end, notices) => {
    const name = Promise.withResolvers<{ ok: true } | { ok: false; reason: 'conflict' }>()
    const told: unknown[] = []
    const editor = createProfileEditor({
      writes: { setAvatar: vi.fn(), setNickname: vi.fn(), setUsername: () => name.promise },
      avatars: { release: vi.fn(), resolve: vi.fn(), upload: vi.fn() },
      changed: (notice) => notice && told.push(notice),
    })
    const profile = { did: 'a1', shortDid: 'a…1', title: 'Ann', owner: null, cardQr: '' }
    editor.begin('username', profile)
    editor.setUsername('annabel')
    editor.submit('first')
    editor.cancel()
    editor.begin('username', profile)
    editor.setUsername('barbara')
    const next = editor.view()

    if (end) name.resolve(end)
    else name.reject(new Error('lost'))
    await name.promise.catch(() => {})
    await new Promise(setImmediate)

    expect([editor.view(), told]).toEqual([next, notices])
  },
)
