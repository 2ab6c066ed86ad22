/*
 * Tests the avatar chooser against a mocked avatars client and a small form. `openChooser` wires
 * the two together: `ask` runs an operation on the mocks, and whatever the form is told ends up in
 * `heard`. A test replaces single answers of the mocks, calls the chooser, and then compares
 * `heard`, the released grants and the view.
 */
import { expect, it, vi } from 'vitest'
import type { AvatarPickResult, AvatarsClient, BridgeResult } from '../../bridge/index.ts'
import { createAvatarChooser } from './avatar-chooser.ts'

const PICKED = {
  kind: 'selected',
  avatar: { kind: 'local', grant: 'file', displayUrl: 'quorl-avatar://a/draft/file' },
} as const

/** A form's choice of pictures. The form takes what it is given unless a test says otherwise. */
function openChooser({ takes = true, isOver = (): boolean => false } = {}) {
  // Choices, error codes and issues share one list, so an empty list proves that the form was told
  // nothing at all.
  const heard: unknown[] = []
  const catalog = vi.fn<AvatarsClient['catalog']>(async () => ({ ok: true, value: [] }))
  const pick = vi.fn<AvatarsClient['pick']>(async () => ({ ok: true, value: PICKED }))
  const release = vi.fn<AvatarsClient['release']>(async () => ({ ok: true, value: undefined }))
  const chooser = createAvatarChooser({
    async ask(operation) {
      const answer = await operation({ avatars: { catalog, pick, release } })
      // Asked only after the operation has answered, so a form can close while the answer is still
      // on its way.
      return isOver() ? undefined : answer
    },
    async select(choice) {
      heard.push(choice)
      return takes
    },
    failed: (code) => heard.push(code),
    rejected: (issue) => heard.push(issue),
  })
  return { ...chooser, heard, catalog, picks: pick, release }
}

// Each row has the end of the test's name, the answer to the pick, and what the form should hear.
// In the first row the form gets the grant but not the `displayUrl`.
it.each<[string, BridgeResult<AvatarPickResult>, unknown[]]>([
  ['is taken', { ok: true, value: PICKED }, [{ kind: 'local', grant: 'file' }]],
  ['was never picked', { ok: true, value: { kind: 'cancelled' } }, []],
  ['is too large', { ok: true, value: { kind: 'rejected', issue: 'too-large' } }, ['too-large']],
  ['cannot be picked', { ok: false, error: { code: 'ERR_BUSY' } }, ['ERR_BUSY']],
])('tells of a file that %s', async (_, answer, expected) => {
  const { pick, picks, heard, release, view } = openChooser()
  picks.mockResolvedValueOnce(answer)
  await pick()
  // In none of the four cases is a grant released, and the chooser is free again, also after an
  // error.
  expect([heard, release.mock.calls, view.get().isBusy]).toEqual([expected, [], false])
})

it('lets go of a file that the form refuses', async () => {
  const { pick, release } = openChooser({ takes: false })
  await pick()
  expect(release.mock.calls).toEqual([['file']])
})

it('makes one choice at a time, and none in a form that has closed meanwhile', async () => {
  let isOver = false
  const { pick, choose, picks, heard, view } = openChooser({ isOver: () => isOver })
  const files = Promise.withResolvers<BridgeResult<AvatarPickResult>>()
  picks.mockReturnValueOnce(files.promise)
  const picking = pick()
  // The first pick is still waiting, so both calls return at once. They are dropped and not
  // queued: `pick` of the client has been called once, and no choice has reached the form.
  await Promise.all([choose('mood-03'), pick()])
  expect([heard, picks.mock.calls.length, view.get().isBusy]).toEqual([[], 1, true])

  isOver = true
  // The file does arrive, but `ask` now gives undefined, so the chooser stops before `select`.
  files.resolve({ ok: true, value: PICKED })
  await picking
  expect(heard).toEqual([])
})

it('shows the pictures that were read last, whichever answer comes first', async () => {
  const { open, catalog, view } = openChooser()
  const late = Promise.withResolvers<Awaited<ReturnType<typeof catalog>>>()
  // Only the first reading waits for this promise. The second gets the default answer and is ready
  // at once, so the failure that comes afterwards belongs to an outdated reading and must not
  // replace it.
  catalog.mockReturnValueOnce(late.promise)
  const first = open()
  await open()
  late.resolve({ ok: false, error: { code: 'ERR_BUSY' } })
  await first
  expect(view.get().catalog.status).toBe('ready')
})

it('reads the pictures anew each time they are shown, and puts them away after a choice', async () => {
  const { open, choose, catalog, view } = openChooser({ takes: false })
  catalog.mockResolvedValueOnce({ ok: false, error: { code: 'ERR_STALE_SESSION' } })
  await open()
  expect(view.get().catalog.status).toBe('failed')
  await open()
  expect(view.get()).toMatchObject({ isOpen: true, catalog: { status: 'ready' } })
  // The form refuses the choice here, as `takes` is false, and the pictures are closed all the
  // same.
  await choose('mood-03')
  expect(view.get().isOpen).toBe(false)
})
