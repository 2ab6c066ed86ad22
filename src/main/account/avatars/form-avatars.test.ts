import { expect, it, onTestFinished, vi } from 'vitest'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import { openOwner } from '../../ipc/testing/owner.ts'
import { createGroupAvatarHost } from './avatar-host.ts'
import { createFormAvatars } from './form-avatars.ts'

it('uploads nothing for a form that was closed while it waited for its turn', async () => {
  const { owner } = await openOwner()
  onTestFinished(owner.stop)
  const session = owner.session()
  const upload = vi.fn(
    async (_core: unknown, _bytes: Uint8Array, _: AbortSignal, ownDid = 'group') => ownDid,
  )
  const { groupAvatars, profileAvatars } = createFormAvatars({
    owner,
    host: createGroupAvatarHost({
      pickSquare: async () => new Uint8Array([1]),
      pickOriginal: async () => ({ bytes: new Uint8Array([1]), preview: new Uint8Array([2]) }),
    }),
    upload,
  })
  let isOpen = true
  function assertOpen(): void {
    if (!isOpen) throw new DesktopSessionError('ERR_STALE_SESSION')
  }

  async function pickAndUpload(flow: ReturnType<typeof groupAvatars>) {
    const answer = await flow.pick()
    if (!answer.ok || answer.value.kind !== 'selected') throw new Error('Nothing was picked')
    const { grant } = answer.value.avatar
    return () => flow.upload(grant)
  }
  const uploads = await Promise.all(
    [groupAvatars, profileAvatars].map((open) => pickAndUpload(open(7, session, assertOpen))),
  )
  expect(await Promise.all(uploads.map((upload) => upload()))).toEqual(['group', session.account])

  const { promise: busy, resolve } = Promise.withResolvers<void>()
  const working = owner.use(session, () => busy)
  const waiting = uploads[0]()
  isOpen = false
  resolve()

  await working
  await expect(waiting).rejects.toThrow('ERR_STALE_SESSION')
  expect(upload).toHaveBeenCalledTimes(2)
})
