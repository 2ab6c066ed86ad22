import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { openTransport } from '../../bridge/clients/transport.ts'
import { createGroupsClients } from '../../bridge/groups/client.ts'
import {
  type GroupInfoCommand,
  type GroupInfoScope,
  type GroupInfoSnapshot,
  type GroupMediaScope,
  parseGroupInfoRequest,
  parseGroupMediaRequest,
} from '../../bridge/groups/index.ts'
import type { AvatarPickResult, BridgeResult } from '../../bridge/index.ts'
import type { AvatarFlow } from '../account/avatars/index.ts'
import { DesktopSessionError } from '../desktop/session-error.ts'
import { failure } from './failures.ts'
import { createFlowState, type FlowState } from './flow-state.ts'
import { createFormServer, type FormFlow, type FormHandle, type FormServer } from './form-server.ts'
import { openDesktopIpc } from './testing/desktop.ts'
import { ALICE, BOB, openOwner } from './testing/owner.ts'

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  return () => vi.restoreAllMocks()
})

const session = { account: ALICE, generation: 1 }
const LOADING: GroupInfoSnapshot = {
  profile: { status: 'loading' },
  editor: { status: 'closed' },
  isSaving: false,
}
const EDITING: GroupInfoSnapshot = {
  ...LOADING,
  editor: {
    status: 'editing',
    draft: { kind: 'privacy', name: 'A', avatar: null },
    pendingFields: [],
    failures: [],
  },
}
const failed = (code: string) => ({ ok: false, error: { code } })
const STALE = failed('ERR_STALE_SESSION')

/** A form that the test works from within. */
interface TestForm extends FormFlow<GroupInfoCommand> {
  readonly input: GroupInfoScope
  readonly handle: FormHandle
  readonly state: FlowState<GroupInfoSnapshot>
}

/** A window, its page's client, and the forms that it opens. */
async function openProgram(
  change: (form: TestForm) => Partial<TestForm> | Promise<Partial<TestForm>> = () => ({}),
  isSingle = false,
) {
  const forms: TestForm[] = []

  async function open(input: GroupInfoScope, handle: FormHandle): Promise<TestForm> {
    const state = createFlowState(input.session, LOADING, handle.emit)
    const { snapshot, close } = state
    const form: TestForm = {
      input,
      handle,
      state,
      start() {},
      snapshot,
      execute: () => ({ ok: false, error: { code: 'ERR_GROUP_NAME_TOO_LONG' } }),
      close,
    }
    forms.push(form)
    return { ...form, ...(await change(form)) }
  }

  const servers: FormServer<GroupInfoScope, TestForm>[] = []
  const program = await openDesktopIpc((owner) => ({
    features: [
      () => {
        const fallbackCode = 'ERR_GROUP_INFO_LOAD'
        const parse = parseGroupInfoRequest
        const server = createFormServer({ owner, parse, open, fallbackCode, isSingle })
        servers.push(server)
        return { 'group-info': server }
      },
    ],
  }))
  const host = program.host()
  const { groups } = createGroupsClients(
    (channel) => openTransport(host, channel),
    () => 'en',
  )

  async function openInfo(conversationId = 'g1') {
    const opened = await groups.info({ session, conversationId })
    if (!opened.ok) throw new Error(opened.error.code)
    return opened.value
  }
  return { ...program, forms, server: servers[0], openInfo }
}

it('tells the page each state once, until the account changes', async () => {
  const { openInfo, forms, owner } = await openProgram()
  const info = await openInfo()
  const seen: unknown[] = []
  await info.subscribe((change) => {
    seen.push(change.kind === 'snapshot' ? change.snapshot.data.editor.status : change.kind)
  })
  const [{ state, handle }] = forms

  state.publish(EDITING)
  state.publish(structuredClone(EDITING))
  state.publish(LOADING)
  expect(handle.assertForm).not.toThrow()
  await owner.switchAccount(BOB)
  state.publish(EDITING)

  expect(seen).toEqual(['closed', 'editing', 'closed', 'invalidated'])
  expect(handle.assertForm).toThrow('ERR_STALE_SESSION')
  expect(await info.getSnapshot()).toEqual(STALE)
})

it('ends the handle of a flow that ends itself', async () => {
  const { openInfo, forms } = await openProgram()
  const [info, other] = [await openInfo(), await openInfo()]
  const seen: string[] = []
  await info.subscribe(({ kind }) => seen.push(kind))

  forms[0].state.invalidate()

  expect(seen).toEqual(['snapshot', 'invalidated'])
  expect(await info.getSnapshot()).toEqual(STALE)
  expect(await other.getSnapshot()).toMatchObject({ ok: true })
})

it.each(['making', 'starting'])('ends a form whose document left while %s it', async (step) => {
  const [reached, loading] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  async function load(): Promise<void> {
    reached.resolve()
    await loading.promise
  }
  const start = vi.fn(() => (step === 'starting' ? load() : undefined))
  const { openInfo, forms, page } = await openProgram(async () => {
    if (step === 'making') await load()
    return { start }
  })
  const opening = openInfo()
  await reached.promise
  const [{ handle, state }] = forms
  expect(handle.assertForm).not.toThrow()

  page.navigate()
  expect(handle.assertForm).toThrow('ERR_STALE_SESSION')
  loading.resolve()

  await expect(opening).rejects.toThrow('ERR_STALE_SESSION')
  expect(state.isClosed).toBe(true)
  expect(start).toHaveBeenCalledTimes(step === 'starting' ? 1 : 0)
})

it('answers nothing of a form that ended while it worked', async () => {
  const work = new Map<string, PromiseWithResolvers<BridgeResult<unknown>>>()
  const { openInfo, owner } = await openProgram(() => ({
    execute(requestId) {
      const running = Promise.withResolvers<BridgeResult<unknown>>()
      work.set(requestId, running)
      return running.promise
    },
  }))
  const infos = [await openInfo(), await openInfo(), await openInfo()]
  const answers = infos.map((info, index) =>
    info.execute({ requestId: `${index}`, command: { action: 'refresh' } }),
  )
  await vi.waitFor(() => expect(work.size).toBe(3))

  infos[0].close()
  work.get('0')?.resolve({ ok: true, value: undefined })
  expect(await answers[0]).toEqual(STALE)
  await owner.switchAccount(BOB)
  work.get('1')?.resolve({ ok: true, value: undefined })
  work.get('2')?.reject(new DesktopSessionError('ERR_NOT_MEMBER'))
  expect(await Promise.all(answers)).toEqual([STALE, STALE, STALE])
})

it('opens and answers nothing without the account that the page means', async () => {
  const { openInfo, owner, ask, forms } = await openProgram()
  const info = await openInfo()
  const next = Promise.withResolvers<null>()
  const leaving = owner.switchAccount({ select: () => next.promise, deferInvalidation: true })
  expect(await info.getSnapshot()).toEqual(STALE)
  next.resolve(null)
  await leaving

  const open = (generation: number) =>
    ask('group-info', {
      op: 'open',
      input: { session: { account: null, generation }, conversationId: 'g1' },
    })
  const { generation } = owner.session()
  expect(await open(generation)).toEqual(failed('ERR_UNAUTHENTICATED'))
  expect(await open(generation - 1)).toEqual(STALE)
  expect(forms).toHaveLength(1)
})

it('spares a form the failures of its page', async () => {
  const { openInfo, forms, host } = await openProgram()
  await openInfo()
  host().listen('quorl:group-info:event:v1', () => {
    throw new Error('The page has crashed')
  })

  forms[0].state.publish(EDITING)
  expect(forms[0].state.data).toBe(EDITING)
  expect(console.warn).toHaveBeenCalledWith('[desktop-form] notification_failed', {
    code: 'ERR_IPC_CALLER',
  })
})

it.each([
  ['its own code, where that is public', 'ERR_NOT_MEMBER', 'ERR_NOT_MEMBER'],
  ["the channel's code otherwise", 'ERR_GROUP_ROSTER', 'ERR_GROUP_INFO_LOAD'],
] as const)('answers a start that fails with %s', async (_, thrown, told) => {
  const { openInfo, forms } = await openProgram(() => ({
    async start() {
      throw new DesktopSessionError(thrown)
    },
  }))

  await expect(openInfo()).rejects.toThrow(told)
  expect(forms[0].state.isClosed).toBe(true)
  expect(console.warn).toHaveBeenCalledWith('[desktop-form] request_failed', { code: told })
})

it('keeps one form where the channel has one at a time', async () => {
  const loading = Promise.withResolvers<void>()
  const change = async ({ input }: TestForm) => {
    if (input.conversationId === 'slow') await loading.promise
    return {}
  }
  const { openInfo, forms } = await openProgram(change, true)
  const first = await openInfo()
  const seen: string[] = []
  await first.subscribe(({ kind }) => seen.push(kind))

  const slow = openInfo('slow')
  await vi.waitFor(() => expect(forms).toHaveLength(2))
  const last = await openInfo()
  loading.resolve()

  await expect(slow).rejects.toThrow('ERR_STALE_SESSION')
  expect(seen).toEqual(['snapshot', 'invalidated'])
  expect(await last.getSnapshot()).toMatchObject({ ok: true })
  expect(forms.map(({ state }) => state.isClosed)).toEqual([true, true, false])
})

it('lets other features ask the open forms', async () => {
  const { openInfo, server } = await openProgram()
  const [first] = [await openInfo('g1'), await openInfo('g2')]
  const find = (id: string) =>
    server.findInOpenForms(({ conversationId }) => (conversationId === id ? id : undefined))

  expect([find('g1'), find('g2')]).toEqual(['g1', 'g2'])
  first.close()
  await vi.waitFor(() => expect(find('g1')).toBeUndefined())
})

it('runs what its channel has besides', async () => {
  const { owner } = await openOwner()
  onTestFinished(owner.stop)
  const server = createFormServer({
    owner,
    fallbackCode: 'ERR_GROUP_MEDIA_LOAD',
    parse(raw) {
      const request = parseGroupMediaRequest(raw)
      if (request.op !== 'retryThumbnail') return request
      const { handle, key } = request
      return { op: 'run', handle, run: (flow) => flow.retryThumbnail(key) }
    },
    open: openMedia,
  })
  function openMedia({ session }: GroupMediaScope, { emit }: FormHandle) {
    const { snapshot, close } = createFlowState(session, {}, emit)
    const execute = () => failure('ERR_ARGUMENT')
    const retryThumbnail = (key: string) => ({ ok: true, value: key }) as const
    return { start() {}, snapshot, close, execute, retryThumbnail }
  }
  const ask = (request: unknown) =>
    server.handle(
      request,
      () => {},
      () => true,
    )

  const input = { session, conversationId: 'g1', threadHandle: 'h' }
  const opened = await ask({ op: 'open', input })
  if (!opened.ok) throw new Error(opened.error.code)
  const request = { op: 'retryThumbnail', handle: opened.value, key: 'k' }
  expect(await ask(request)).toEqual({ ok: true, value: 'k' })
})

describe('a picture', () => {
  const avatar = { kind: 'local', grant: 'g', displayUrl: 'quorl-avatar://a/draft/g' } as const

  async function openEditor() {
    const picked = Promise.withResolvers<BridgeResult<AvatarPickResult>>()
    const avatars = {
      catalog: vi.fn<AvatarFlow['catalog']>(() => ({ ok: true, value: [] })),
      pick: vi.fn<AvatarFlow['pick']>(() => picked.promise),
      release: vi.fn<AvatarFlow['release']>(() => ({ ok: true, value: undefined })),
      close: vi.fn<AvatarFlow['close']>(),
    }
    const editor: { edit?: number; isBusy: boolean } = { edit: 1, isBusy: false }
    const program = await openProgram(() => ({
      avatars: { ...avatars, resolve: vi.fn(), upload: vi.fn() },
      busy: () => editor.isBusy,
      assertCanPickAvatar() {
        if (editor.edit) return editor.edit
        throw new DesktopSessionError('ERR_FORBIDDEN')
      },
    }))
    const info = await program.openInfo()
    const pick = () => picked.resolve({ ok: true, value: { kind: 'selected', avatar } })
    return { info, avatars, editor, pick }
  }

  it('can be looked for by one dialog at a time, and let go', async () => {
    const { info, avatars, pick } = await openEditor()
    const picks = [info.avatars.pick(), info.avatars.pick()]
    await vi.waitFor(() => expect(avatars.pick).toHaveBeenCalled())
    pick()

    expect(await Promise.all(picks)).toEqual([
      { ok: true, value: { kind: 'selected', avatar } },
      failed('ERR_BUSY'),
    ])
    expect(avatars.release).not.toHaveBeenCalled()
    expect(await info.avatars.pick()).toMatchObject({ ok: true })
    await info.avatars.release('g')
    expect(avatars.release).toHaveBeenCalledWith('g')
    info.close()
    await vi.waitFor(() => expect(avatars.close).toHaveBeenCalledOnce())
  })

  it.each([
    ['another edit began', 2, 'ERR_INVALID_STATE'],
    ['the edit was taken away', undefined, 'ERR_FORBIDDEN'],
  ])('is let go when %s meanwhile', async (_, next, code) => {
    const { info, avatars, editor, pick } = await openEditor()
    const picking = info.avatars.pick()
    await vi.waitFor(() => expect(avatars.pick).toHaveBeenCalled())
    editor.edit = next
    pick()

    expect(await picking).toEqual(failed(code))
    expect(avatars.release).toHaveBeenCalledWith('g')
  })

  it('cannot be chosen while the form is writing or not being edited, or where it has none', async () => {
    const { info, editor } = await openEditor()
    editor.isBusy = true
    expect(await info.avatars.catalog()).toEqual(failed('ERR_BUSY'))
    Object.assign(editor, { isBusy: false, edit: undefined })
    expect(await info.avatars.catalog()).toEqual(failed('ERR_FORBIDDEN'))

    const plain = await (await openProgram()).openInfo()
    expect(await plain.avatars.pick()).toEqual(failed('ERR_CAPABILITY_UNAVAILABLE'))
  })
})
