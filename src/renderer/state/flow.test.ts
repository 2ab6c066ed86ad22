/*
 * Tests openFlow against a fake form whose answers the test releases by hand, so that each event
 * can be placed before or after another. What the flow tells its owner lands in one list, heard,
 * and the tests compare its order as well as its content. A test awaits opened before it sends,
 * because a flow without a handle sends nothing.
 */
import { setImmediate as settled } from 'node:timers/promises'
import { expect, it, onTestFinished, vi } from 'vitest'
import type { BridgeResult, ErrorCode } from '../../bridge/index.ts'
import { fakeQuery } from '../testing/fake-query.ts'
import { openFlow } from './flow.ts'

const session = { account: 'did:vq:alice', generation: 1 }
const failure = (code: ErrorCode) => ({ ok: false, error: { code } }) as const

interface Command {
  action: 'save' | 'type'
  text?: string
}
type Receipt = BridgeResult<{ requestId: string }>

/** A form of the main process. A test decides when, and with what, it answers. */
function fakeForm(from = session) {
  const query = fakeQuery(from, 'empty')
  const answers: PromiseWithResolvers<Receipt>[] = []
  const sent: string[] = []
  const handle = {
    ...query,
    execute({ command: { action, text } }: { command: Command; requestId: string }) {
      sent.push(text ?? action)
      const answer = Promise.withResolvers<Receipt>()
      answers.push(answer)
      return answer.promise
    },
    close: vi.fn(),
  }
  // Answers the oldest command that still waits, and does nothing if none does.
  const answer = (result: Receipt = { ok: true, value: { requestId: 'it' } }) =>
    answers.shift()?.resolve(result)
  return { query, handle, sent, answer }
}

/**
 * Each opening takes the next entry: a form, a code to fail with, or a promise of a form that
 * comes late. Callbacks in more replace those that write to heard.
 */
function open(
  forms: (ReturnType<typeof fakeForm> | ErrorCode | Promise<ReturnType<typeof fakeForm>>)[],
  more: {
    receive?: (data: string, before?: string) => void
    ended?: (code?: ErrorCode) => void
    troubled?: (code: ErrorCode) => void
  } = {},
) {
  const heard: unknown[] = []
  const flow = openFlow({
    session,
    async open() {
      const form = await forms.shift()
      // Rejects the opening, so a test notices when the flow opens more often than it should.
      if (!form) throw new Error('Opened too often')
      return typeof form === 'string' ? failure(form) : { ok: true, value: form.handle }
    },
    // Saves share one name and exclude each other; typing has none and is never held back.
    flight: ({ action }: Command) => (action === 'save' ? action : undefined),
    receive: (data: string, before) => heard.push([before, data]),
    refused: (code, { action }) => heard.push([action, code]),
    ended: (code) => heard.push(['ended', code]),
    ...more,
  })
  onTestFinished(flow.close)
  // The flow has begun to open by itself, so this reopen joins that opening and gives its promise
  // instead of taking a second form.
  return { ...flow, heard, opened: flow.reopen() }
}

it('shows what the main process tells, with what was there before', async () => {
  const form = fakeForm()
  const { view, heard, opened } = open([form])
  await opened
  form.query.publish('Alice')
  expect([heard, view.get().data]).toEqual([
    [
      [undefined, 'empty'],
      ['empty', 'Alice'],
    ],
    'Alice',
  ])
})

it('closes a handle that comes after everybody has left', async () => {
  const form = fakeForm()
  const late = Promise.withResolvers<typeof form>()
  const { close, heard, opened } = open([late.promise])
  close()
  // The handle arrives at a flow that is already closed, which must close it and tell nobody.
  late.resolve(form)
  await opened
  expect([form.handle.close.mock.calls.length, heard]).toEqual([1, []])
})

it.each<[string, (form: ReturnType<typeof fakeForm>) => void, ErrorCode | undefined]>([
  ['its session is over', ({ query }) => query.emit({ kind: 'invalidated' }), undefined],
  [
    'it fails',
    ({ query }) => query.emit({ kind: 'error', error: { code: 'ERR_FORM' } }),
    'ERR_FORM',
  ],
])('ends once when %s, and drops what answers later', async (_, strike, code) => {
  const form = fakeForm()
  const { view, heard, opened, send, isOpen } = open([form])
  await opened
  const late = send({ action: 'save' })
  // Forgets the first state, so that the list holds only what the strikes cause.
  heard.length = 0

  strike(form)
  // The first strike has already released the handle, so this one must not report a second end or
  // close it again.
  strike(form)
  form.query.publish('later')
  // The handle is no longer the active one, so this refusal is dropped: the send gives undefined
  // and refused isn't called.
  form.answer(failure('ERR_BUSY'))

  expect([await late, isOpen(), form.handle.close.mock.calls.length]).toEqual([undefined, false, 1])
  expect([heard, view.get()]).toEqual([[['ended', code]], { data: undefined, error: code }])
})

it('hears how that ends which was asked for before it was left', async () => {
  const form = fakeForm()
  const { heard, opened, send, closeWhen, isOpen } = open([form])
  await opened
  heard.length = 0
  void send({ action: 'save' })
  // The data is 'empty', which already meets the condition, but the save is unanswered and keeps
  // the flow open.
  closeWhen((data) => data !== 'saving')
  expect(isOpen()).toBe(true)
  form.query.publish('saving')
  form.answer()
  // Lets the pending promise callbacks run, so that the flow has counted the answer. It still
  // stays open, because the data is 'saving'.
  await settled()
  expect(isOpen()).toBe(true)
  form.query.publish('failed')
  // The last state is heard before the flow closes, and closing this way reports no end.
  expect([isOpen(), heard]).toEqual([
    false,
    [
      ['empty', 'saving'],
      ['saving', 'failed'],
    ],
  ])
})

// Generation 2 isn't the session's 1, so the first snapshot ends the flow without a code before
// receive is called.
it('shows nothing of a form that is another session’s', async () => {
  const form = fakeForm({ ...session, generation: 2 })
  const { view, heard, opened } = open([form])
  await opened
  form.query.publish('Bob')
  expect([heard, view.get().data]).toEqual([[['ended', undefined]], undefined])
})

it('opens anew after a failure, once for all who ask, and not while it is open', async () => {
  const form = fakeForm()
  const { reopen, view, heard, opened } = open(['ERR_FORM', form])
  await opened
  expect(view.get().error).toBe('ERR_FORM')

  // Both calls share one opening, since a second one would find no form left and throw. The reopen
  // after them returns at once because a handle is active.
  await Promise.all([reopen(), reopen()])
  await reopen()
  expect([view.get(), heard.at(-1)]).toEqual([
    { data: 'empty', error: undefined },
    [undefined, 'empty'],
  ])
})

it('ends when its owner says so, and can be opened anew by whoever hears of the end', async () => {
  const [form, next] = [fakeForm(), fakeForm()]
  // The end leads to a second opening, which fails and calls ended again, and that leads to the
  // third. This works because the flow forgets the finished opening before it looks at the result.
  const flow = open([form, 'ERR_FORM', next], { ended: () => void flow.reopen() })
  await flow.opened
  void flow.send({ action: 'save' }) // is never answered

  flow.end('ERR_LOST')
  await vi.waitFor(() => expect(flow.isOpen()).toBe(true))
  // The first save was never answered, but its name is in the old handle's set. The new handle
  // began with an empty one, so this save goes out.
  void flow.send({ action: 'save' })
  expect([form.handle.close.mock.calls.length, form.sent, next.sent]).toEqual([
    1,
    ['save'],
    ['save'],
  ])
})

it('keeps to itself the state at which its owner has left', async () => {
  const form = fakeForm()
  const flow = open([form], { receive: (data) => data === 'done' && flow.close() })
  await flow.opened
  // receive closes the flow during this call, and the view is updated only if the handle is still
  // active afterwards, so it keeps 'empty'.
  form.query.publish('done')
  expect([flow.view.get().data, form.handle.close.mock.calls.length]).toEqual(['empty', 1])
})

it('sends one command of a flight at a time, and all others at once', async () => {
  const form = fakeForm()
  const { send, heard, opened } = open([form])
  await opened
  const first = send({ action: 'save' })
  const second = send({ action: 'save' })
  void send({ action: 'type', text: 'a' })
  void send({ action: 'type', text: 'ab' })
  // The second save was dropped without reaching the form, and it settles although the first is
  // still waiting.
  expect([form.sent, await second]).toEqual([['save', 'a', 'ab'], undefined])

  form.answer(failure('ERR_BUSY'))
  expect([await first, heard.at(-1)]).toEqual([undefined, ['save', 'ERR_BUSY']])
  // The refusal has freed the name, so a save may go out again.
  const again = send({ action: 'save' })
  // The two typed texts wait ahead of this save, so it takes three answers to reach it.
  for (let answers = 0; answers < 3; answers++) form.answer()
  expect(await again).toEqual({ requestId: 'it' })
})

it('takes turns, and forgets those that were meant for an earlier handle', async () => {
  const [form, next] = [fakeForm(), fakeForm()]
  const { send, inTurn, reopen, opened } = open([form, next])
  await opened
  const type = (text: string) => inTurn(() => send({ action: 'type', text }))
  const turns = [type('a'), type('ab'), type('abc')]
  // Only the first turn has run; each of the others waits until the one before it is answered.
  await vi.waitFor(() => expect(form.sent).toEqual(['a']))
  form.answer()
  await vi.waitFor(() => expect(form.sent).toEqual(['a', 'ab']))

  // Without troubled an error ends the flow, here while 'ab' is unanswered and 'abc' has yet to
  // start.
  form.query.emit({ kind: 'error', error: { code: 'ERR_FORM' } })
  await reopen()
  // Settles 'ab', after which the turn of 'abc' comes. It remembers the first handle, finds
  // another one active and sends nothing.
  form.answer()
  await Promise.all(turns)
  void type('new')
  await vi.waitFor(() => expect([form.sent, next.sent]).toEqual([['a', 'ab'], ['new']]))
})

it('comes back after an error that it outlives', async () => {
  const form = fakeForm()
  const troubled = vi.fn()
  const { view, opened } = open([form], { troubled })
  await opened
  // With troubled given, an error empties the view but keeps the handle, so the next state can
  // fill it again.
  form.query.emit({ kind: 'error', error: { code: 'ERR_READ' } })
  expect([troubled.mock.calls, view.get().data]).toEqual([[['ERR_READ']], undefined])
  form.query.publish('there again')
  expect(view.get().data).toBe('there again')
})

it('does not outlive that it cannot be followed', async () => {
  vi.spyOn(console, 'warn').mockReturnValueOnce()
  const form = fakeForm()
  // Makes following fail although the opening succeeds. That ends the flow even with troubled
  // given, as no later state could bring the view back.
  form.handle.subscribe = () => Promise.reject(new Error('no'))
  const { heard } = open([form], { troubled: vi.fn() })
  await vi.waitFor(() => expect(heard).toEqual([['ended', 'ERR_PRODUCT_SUBSCRIBE']]))
})
