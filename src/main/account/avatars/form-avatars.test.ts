import { expect, it, onTestFinished, vi } from 'vitest'
import { openOwner } from '../../ipc/testing/owner.ts'
import { createGroupAvatarHost } from './avatar-host.ts'
import { createFormAvatars } from './form-avatars.ts'

it('uploads while others have the account, also for a form that is closed meanwhile', async () => {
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

  async function pick(flow: ReturnType<typeof groupAvatars>) {
    const answer = await flow.pick()
    if (!answer.ok || answer.value.kind !== 'selected') throw new Error('Nothing was picked')
    const { grant } = answer.value.avatar
    return () => flow.upload(grant, new AbortController().signal)
  }
  const flows = [groupAvatars, profileAvatars].map((open) => open(7, session, () => {}))
  const uploads = await Promise.all(flows.map(pick))

  const { promise: busy, resolve } = Promise.withResolvers<void>()
  const working = owner.use(session, () => busy)
  const sent = uploads.map((upload) => upload())
  for (const { close } of flows) close()
  expect(await Promise.all(sent)).toEqual(['group', session.account])
  resolve()
  await working
})
