import { expect, it, vi } from 'vitest'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import { createGroupAvatarHost } from './avatar-host.ts'

const ALICE = 'did:vq:00000000000000000000000000000a11'
const bytes = (...values: number[]) => new Uint8Array(values)
const { signal } = new AbortController()

function openForm() {
  const pickSquare = vi.fn(async (): Promise<Uint8Array | null> => bytes(1))
  const pickOriginal = vi.fn(async () => ({ bytes: bytes(1, 2, 3), preview: bytes(9) }))
  const host = createGroupAvatarHost({ pickSquare, pickOriginal })
  const upload = vi.fn(async (sent: Uint8Array) => `avatar/${sent.join('')}`)
  let isOver = false
  const form = {
    windowId: 7,
    account: ALICE,
    upload,
    assertOpen() {
      if (isOver) throw new DesktopSessionError('ERR_STALE_SESSION')
    },
  }

  async function pickFrom(flow: ReturnType<typeof host.flow>) {
    const answer = await flow.pick()
    if (!answer.ok || answer.value.kind !== 'selected') throw new Error(JSON.stringify(answer))
    return answer.value.avatar
  }
  return {
    host,
    form,
    upload,
    pickSquare,
    pickOriginal,
    pickFrom,
    endSession: () => {
      isOver = true
    },
  }
}

it('shows a picked file to its own window, until the session is over', async () => {
  const { host, form, pickFrom, pickSquare, endSession } = openForm()
  const flow = host.flow(form)
  const { grant, displayUrl } = await pickFrom(flow)

  expect([host.allowed(displayUrl, 7), host.allowed(displayUrl, 8)]).toEqual([true, false])
  expect(host.preview(displayUrl)).toEqual(bytes(1))
  pickSquare.mockImplementationOnce(async () => {
    endSession()
    return bytes(2)
  })
  expect(await flow.pick()).toEqual({ ok: false, error: { code: 'ERR_STALE_SESSION' } })

  expect([host.allowed(displayUrl, 7), host.preview(displayUrl)]).toEqual([false, undefined])
  expect(flow.resolve({ kind: 'local', grant })).toBeUndefined()
  await expect(flow.upload(grant, signal)).rejects.toThrow('ERR_FILE_GRANT')
  expect(await flow.pick()).toEqual({ ok: false, error: { code: 'ERR_STALE_SESSION' } })
})

it('replaces the file that was picked last, but none that the form has taken', async () => {
  const { host, form, pickFrom, pickSquare } = openForm()
  const flow = host.flow(form)
  const [left, taken] = [await pickFrom(flow), await pickFrom(flow)]
  expect(flow.resolve({ kind: 'local', grant: taken.grant })).toEqual(taken)
  const last = await pickFrom(flow)
  const served = () => [left, taken, last].map(({ displayUrl }) => host.allowed(displayUrl, 7))

  expect(served()).toEqual([false, true, true])
  pickSquare.mockResolvedValueOnce(null)
  expect(await flow.pick()).toEqual({ ok: true, value: { kind: 'cancelled' } })
  flow.release(taken.grant)
  expect(served()).toEqual([false, false, true])
  flow.close()
  expect(served()).toEqual([false, false, false])
  expect(flow.resolve({ kind: 'default' })).toBeUndefined()
})

it('takes only pictures that it has offered', async () => {
  const { host, form, pickFrom } = openForm()
  const [mine, other] = [host.flow(form), host.flow(form)]
  const { grant } = await pickFrom(other)
  const catalog = mine.catalog()
  const [first] = catalog.ok ? catalog.value : []

  expect(first).toEqual({
    id: 'animals-01',
    displayUrl: 'quorl-avatar://00000000000000000000000000000a11/builtin/animals-01',
    category: { id: 'animals', name: '小动物们' },
  })
  expect(mine.resolve({ kind: 'builtin', id: 'animals-01' })).toMatchObject({ kind: 'builtin' })
  expect(mine.resolve({ kind: 'builtin', id: 'animals-99' })).toBeUndefined()
  expect(mine.resolve({ kind: 'local', grant })).toBeUndefined()
  await expect(mine.upload(grant, signal)).rejects.toThrow('ERR_FILE_GRANT')
})

it("shows the account's own picture small, and uploads it whole", async () => {
  const { host, form, pickFrom, pickOriginal } = openForm()
  const flow = host.profileFlow(form)
  const { grant, displayUrl } = await pickFrom(flow)

  expect(host.preview(displayUrl)).toEqual(bytes(9))
  expect(await flow.upload(grant, signal)).toBe('avatar/123')
  expect(flow.resolve({ kind: 'default' })).toBeUndefined()

  pickOriginal.mockRejectedValueOnce(new DesktopSessionError('ERR_AVATAR_TOO_LARGE'))
  expect(await flow.pick()).toEqual({ ok: true, value: { kind: 'rejected', issue: 'too-large' } })
  pickOriginal.mockRejectedValueOnce(new DesktopSessionError('ERR_STALE_SESSION'))
  await expect(flow.pick()).rejects.toThrow('ERR_STALE_SESSION')
})
