import { setImmediate as turn } from 'node:timers/promises'
import { expect, it, onTestFinished } from 'vitest'
import type { ThreadCommand, ThreadSnapshot } from '../../bridge/chat/index.ts'
import type { ErrorCode } from '../../bridge/index.ts'
import { fakeChat, fakeHistory, fakeMessage } from '../testing/fake-chat.ts'
import { fakeEntry } from '../testing/fake-conversations.ts'
import { OUTCOMES } from './outcomes.ts'
import { createThread } from './thread.ts'

const session = { account: 'alice', generation: 1 }

function start({
  count = 3,
  painted = async () => {},
  refusal = '' as ErrorCode | '',
  outcomes = OUTCOMES,
  chat = fakeChat(session, () => {}),
} = {}) {
  chat.histories.set('1', { messages: fakeHistory(count) })
  if (refusal) chat.client.open = async () => ({ ok: false, error: { code: refusal } })
  const errors: ErrorCode[] = []
  const notices: string[] = []
  const control = createThread(
    {
      chat: chat.client,
      api: chat.messages,
      session,
      files: chat.files,
      conversation: fakeEntry({}),
      onError: (code) => errors.push(code),
      onNotice: (notice) => notices.push(notice),
      onUnavailable() {},
    },
    painted,
    outcomes,
  )
  onTestFinished(control.close)
  return { chat, control, errors, notices, shown: () => control.draft.get().text }
}

async function open(options?: Parameters<typeof start>[0]) {
  const started = start(options)
  await turn()
  const main = started.chat.thread()
  const sent = () =>
    main
      .messages()
      .slice(3)
      .map(({ body }) => body.kind === 'text' && body.text)
  return { ...started, main, sent }
}

const isText = (command: ThreadCommand, text: string) =>
  command.action === 'set-text' && command.text === text

it('shows a key at once, and tells the main process only after the paint', async () => {
  const paint = Promise.withResolvers<void>()
  const { control, main, shown } = await open({ painted: () => paint.promise })

  const typed = control.changeText('a')
  await turn()
  expect([shown(), main.commands]).toEqual(['a', []])

  paint.resolve()
  await typed
  main.change({ composer: { mode: 'text', text: 'from another device' } })
  expect(shown()).toBe('from another device')
})

it('sends a text without waiting for the paint', async () => {
  const { control, main } = await open({ painted: () => new Promise(() => {}) })
  main.change({ composer: { mode: 'text', text: 'hello' } })

  void control.submit()
  await turn()
  expect(main.commands).toEqual([{ action: 'submit-composer' }])
})

it('never falls back to an older text while newer ones are on their way', async () => {
  const { control, main, shown, errors } = await open()
  main.refuse = (command) => (isText(command, 'ab') ? 'ERR_BUSY' : undefined)
  const typed = ['a', 'ab', 'abc'].map((text) => control.changeText(text))
  const seen = new Set<string>()
  control.draft.subscribe(() => seen.add(shown()))

  await Promise.all(typed)

  expect([[...seen], main.commands.length, errors]).toEqual([['abc'], 3, ['ERR_BUSY']])
})

it('sends what the user saw, although an earlier key had to be told twice', async () => {
  const { control, main, sent, errors } = await open()
  const lost = Promise.withResolvers<ErrorCode>()
  main.refuse = () => (main.commands.length === 1 ? lost.promise : undefined)

  void control.changeText('no')
  void control.changeText('not yet')
  await turn()
  lost.resolve('ERR_MESSAGES_TRANSPORT')
  await turn()
  await control.submit()

  expect([sent(), errors]).toEqual([['not yet'], []])
})

it('does not send the older draft in place of a text that was refused', async () => {
  const { control, main, sent, errors } = await open()
  await control.changeText('yes')
  main.refuse = (command) => (isText(command, 'yes, but') ? 'ERR_MESSAGES_TRANSPORT' : undefined)

  await Promise.all([control.changeText('yes, but'), control.submit()])

  expect(sent()).toEqual([])
  expect(errors).toContain('ERR_MESSAGES_TRANSPORT')
})

it('sends once for two presses, and keeps the next keys for the next message', async () => {
  const { control, sent, shown, errors } = await open()
  void control.changeText('one')
  const submits = [control.submit(), control.submit()]
  expect(shown()).toBe('')
  await Promise.all([...submits, control.changeText('t')])

  expect([sent(), shown(), errors]).toEqual([['one'], 't', []])
})

it('sends a second message although the first has not been answered yet', async () => {
  const { control, sent, shown } = await open()
  await Promise.all(['one', 'two'].flatMap((text) => [control.changeText(text), control.submit()]))
  expect([sent(), shown()]).toEqual([['one', 'two'], ''])
})

it.each<[ErrorCode, boolean, ErrorCode[]]>([
  ['ERR_MESSAGE_TOO_LONG', true, []],
  ['ERR_SEND_FAILED', false, ['ERR_SEND_FAILED']],
])('gives a text back that was refused with %s', async (code, tooLong, told) => {
  const { control, main, shown, errors } = await open()
  main.refuse = ({ action }) => (action === 'submit-composer' ? code : undefined)
  await control.changeText('much')

  await Promise.all([control.submit(), control.changeText(' more')])

  expect([shown(), main.query.get().composer.text]).toEqual(['much more', 'much more'])
  expect([control.view.get().tooLong, errors]).toEqual([tooLong, told])
})

it('says that a pasted text is too long even to be a draft, and keeps what was there', async () => {
  const { control, main, shown, errors } = await open()
  await control.changeText('see: ')
  main.refuse = () => 'ERR_IPC_ARGUMENT'
  await control.changeText('see: a whole log')
  expect([shown(), control.view.get().tooLong, errors]).toEqual(['see: ', true, []])
})

it('hands in the last keys before it lets go of the chat', async () => {
  const { control, main, chat } = await open()
  void control.changeText('half a thought')
  control.close()
  await turn()

  expect([main.query.get().composer.text, main.isClosed]).toEqual(['half a thought', true])
  expect(chat.visible).toEqual(['1', null])
})

it('sends what was entered although the user leaves at once', async () => {
  const { control, sent } = await open()
  void control.changeText('bye')
  void control.submit()
  control.close()
  await turn()

  expect(sent()).toEqual(['bye'])
})

it.each<[string, boolean, ErrorCode | undefined]>([
  ['that could not be allowed in time', false, undefined],
  ['that were refused', true, 'ERR_GROUP_MUTED'],
])(
  'puts entered texts %s in front of what was typed since, though the user has left',
  async (_, isAllowed, code) => {
    const { control, main, sent } = await open()
    const { promise, resolve } = Promise.withResolvers<boolean>()
    control.writing.update({ isAllowed: promise })
    main.refuse = ({ action }) => (action === 'submit-composer' ? code : undefined)
    for (const text of ['one', ' two']) {
      void control.changeText(text)
      void control.submit()
    }
    void control.changeText(' three')
    await turn()
    resolve(isAllowed)
    control.close()
    await turn()

    const { text } = main.query.get().composer
    expect([text, sent(), main.isClosed]).toEqual(['one two three', [], true])
  },
)

it('closes a chat that opens after the user has left, and marks nothing as read', async () => {
  const { control, chat } = start()
  control.close()
  await turn()
  expect([chat.thread().isClosed, chat.visible]).toEqual([true, []])
})

it('keeps behind the draft what was typed before the chat was open, also if the user has left', async () => {
  const { control, chat } = start()
  void control.changeText('ten')
  control.close()
  await turn()
  const main = chat.thread()
  expect([main.query.get().composer.text, main.isClosed, chat.visible]).toEqual(['ten', true, []])
})

it.each([
  ['keeps what was typed', false, 'ten', []],
  ['sends what was entered', true, '', ['ten']],
])('%s although the user leaves while the chat opens', async (_, isEntered, text, sent) => {
  const { control, chat } = start({ count: 0 })
  const { handle, query, messages } = chat.thread()
  const { promise: isHeard, resolve } = Promise.withResolvers<void>()
  handle.subscribe = (listener) => isHeard.then(() => query.subscribe(listener))
  await turn()
  void control.changeText('ten')
  if (isEntered) void control.submit()
  control.close()
  resolve()
  await turn()

  expect(messages().map(({ body }) => body.kind === 'text' && body.text)).toEqual(sent)
  expect([query.get().composer.text, chat.thread().isClosed]).toEqual([text, true])
  expect(chat.visible).toEqual(['1', null])
})

it('opens a chat again only once all is taken that was written there before', async () => {
  const { control, chat, main } = await open({ count: 0 })
  const { promise, resolve } = Promise.withResolvers<undefined>()
  main.refuse = ({ action }) => (action === 'submit-composer' ? promise : undefined)
  void control.changeText('one')
  void control.submit()
  control.close()
  start({ chat }).control.close()
  start({ chat })
  await turn()
  expect(chat.thread()).toBe(main)
  resolve(undefined)
  await turn()
  expect([main.messages().length, chat.thread() === main]).toEqual([1, false])
})

it.each([
  ['once for two presses', '', ['ten', 'ten'], '', ['ten']],
  ['nothing behind a draft that nobody has seen yet', 'at ', ['ten'], 'at ten', []],
  ['nothing with what was typed since', '', ['ten', 'ten to'], 'ten to', []],
])('sends before the chat is there %s', async (_, stored, entered, left, sent) => {
  const { control, chat, shown } = start({ count: 0 })
  const main = chat.thread()
  main.change({ composer: { mode: 'text', text: stored } })
  for (const text of entered) {
    void control.changeText(text)
    void control.submit()
  }
  await turn()
  expect(main.messages().map(({ body }) => body.kind === 'text' && body.text)).toEqual(sent)
  expect([shown(), main.query.get().composer.text]).toEqual([left, left])
})

it('puts a text that came to nothing in front of what its draft does not have yet', async () => {
  const { control, main, shown } = await open()
  await control.changeText('yes')
  const { execute } = main.handle
  let answered = ''
  main.handle.execute = async (request) => {
    if (request.command.action !== 'submit-composer') return execute(request)
    answered = request.requestId
    main.change({
      composer: { mode: 'text', text: '' },
      operations: { [answered]: { status: 'pending' } },
    })
    return { ok: true, value: { outcome: 'accepted', requestId: answered } }
  }
  await control.submit()
  const typed = control.changeText(' and')
  const failed = { status: 'failed', error: { code: 'ERR_MESSAGE_NOT_FOUND' } } as const
  main.change({ composer: { mode: 'text', text: 'yes' }, operations: { [answered]: failed } })
  await typed
  await turn()
  expect([shown(), main.query.get().composer.text]).toEqual(['yes and', 'yes and'])
})

it('shows without a toast that the chat could not be opened', async () => {
  const { control, errors } = start({ refusal: 'ERR_FORBIDDEN' })
  await turn()
  expect([control.view.get().error, errors]).toEqual(['ERR_FORBIDDEN', []])
})

it.each([
  [{ kind: 'invalidated' }, 'ERR_STALE_SESSION'],
  [{ kind: 'error', error: { code: 'ERR_FORBIDDEN' } }, 'ERR_FORBIDDEN'],
] as const)('shows nothing more of a chat after %o', async (change, code) => {
  const { control, main, chat, errors, shown } = await open()
  main.refuse = () => 'ERR_STALE_SESSION'
  const typed = control.changeText('a')
  main.query.emit(change)
  main.add(fakeMessage({ id: 'late' }))
  await typed
  await turn()

  expect(control.view.get()).toMatchObject({ error: code, blocks: undefined })
  expect([shown(), main.isClosed, chat.visible, errors]).toEqual(['', true, ['1', null], []])
})

it('loads one page at a time, tells of its failure, and goes on only when asked', async () => {
  const { control, main, errors } = await open({ count: 100 })
  const requests: string[] = []
  main.handle.execute = async ({ requestId }) => {
    requests.push(requestId)
    return { ok: true, value: { outcome: 'accepted', requestId } }
  }

  control.fill()
  await turn()
  await control.loadOlder()
  const failed = { status: 'failed', error: { code: 'ERR_MESSAGES_LOAD' } } as const
  main.change({ operations: { [requests[0]]: failed } })
  main.change({})
  control.fill()
  await turn()
  expect([requests.length, errors]).toEqual([1, ['ERR_MESSAGES_LOAD']])

  await control.loadOlder()
  expect(requests).toHaveLength(2)
})

it('announces what the peer says now, and neither history nor own messages', async () => {
  const { control, main } = await open({ count: 101 })
  await control.loadOlder()
  main.add(fakeMessage({ id: 'own', fromMe: true }))
  expect(control.view.get().arrival).toBeUndefined()

  main.add(fakeMessage({ id: 'news' }))
  expect(control.view.get().arrival?.id).toBe('news')
})

const ids = ['m0', 'm1']
const diskFull = { status: 'failed', error: { code: 'ERR_DISK_FULL' } } as const

it.each<[string, ThreadCommand, ErrorCode | undefined, Partial<ThreadSnapshot>, string[]]>([
  ['a copy', { action: 'copy', messageId: 'm0' }, undefined, {}, ['已复制']],
  ['how many are gone', { action: 'confirm-delete' }, undefined, {}, ['2 条已删除']],
  ['a failure', { action: 'copy', messageId: 'm0' }, 'ERR_X', {}, ['ERR_X']],
  [
    'no failure with a view of its own',
    { action: 'submit-forward', targetIds: ids },
    'ERR_X',
    {},
    [],
  ],
  [
    'no full disk that has its dialog',
    { action: 'download', assetId: 'm0/0', intent: 'open' },
    'ERR_DISK_FULL',
    { downloads: { 'm0/0': diskFull } },
    [],
  ],
  [
    'a full disk without one',
    { action: 'copy', messageId: 'm0' },
    'ERR_DISK_FULL',
    {},
    ['ERR_DISK_FULL'],
  ],
])('tells the user of %s', async (_, command, code, changes, told) => {
  const { control, main, notices, errors } = await open()
  main.change({ selection: { active: true, ids, confirmingDelete: true } })
  main.handle.execute = async ({ requestId }) => {
    main.change({ operations: { [requestId]: { status: 'pending' } } })
    return { ok: true, value: { outcome: 'accepted', requestId } }
  }
  await control.execute(command, { requestId: 'r' })
  expect([notices, errors]).toEqual([[], []])

  const outcome = code
    ? ({ status: 'failed', error: { code } } as const)
    : { status: 'succeeded' as const }
  const selection = { active: false, ids: [], confirmingDelete: false }
  main.change({ operations: { r: outcome }, selection, ...changes })
  expect([...notices, ...errors]).toEqual(told)
})

it('tells what a line of its table says of an action', async () => {
  const outcomes = {
    'reveal-file': { done: () => 'There it is', refused: (code: string) => `No: ${code}` },
  }
  const { control, main, notices, errors } = await open({ outcomes })
  await control.execute({ action: 'reveal-file', assetId: 'm0/0' })
  main.refuse = () => 'ERR_GONE'
  await control.execute({ action: 'reveal-file', assetId: 'm0/0' })
  await control.execute({ action: 'reveal-file', assetId: 'm0/0' }, { refused: () => true })
  expect([notices, errors]).toEqual([['There it is', 'No: ERR_GONE'], []])
})

it('goes on with other commands while one takes its time', async () => {
  const { control, main, sent } = await open()
  const upload = Promise.withResolvers<undefined>()
  main.refuse = ({ action }) => (action === 'submit-attachments' ? upload.promise : undefined)
  const submitted = control.execute({ action: 'submit-attachments' })

  await Promise.all([control.changeText('meanwhile'), control.submit()])
  expect(sent()).toEqual(['meanwhile'])
  upload.resolve(undefined)
  expect(await submitted).toBe(true)
})

it('hears how a long command ends, though the chat is closed meanwhile', async () => {
  const { control, main, errors } = await open()
  const { promise: end, resolve } = Promise.withResolvers<ErrorCode>()
  main.refuse = () => end
  const heard: ErrorCode[] = []
  const refused = (code: ErrorCode) => heard.push(code) > 0
  const submitted = control.execute({ action: 'submit-attachments' }, { refused })
  control.close()
  await turn()
  expect(main.isClosed).toBe(false)

  resolve('ERR_DISK_FULL')
  await submitted
  await turn()
  expect([heard, errors, main.isClosed]).toEqual([['ERR_DISK_FULL'], [], true])
})

it('gives back whom a refused text has named', async () => {
  const { control, main } = await open()
  const bob = { key: 'b', start: 0, end: 4, label: 'Bob' }
  const eve = { key: 'e', start: 1, end: 5, label: 'Eve' }
  main.refuse = ({ action }) => (action === 'submit-composer' ? 'ERR_GROUP_MUTED' : undefined)

  void control.changeText('@Bob hi', [bob])
  await Promise.all([control.submit(), control.changeText(' @Eve', [eve])])

  expect(main.commands.at(-1)).toEqual({
    action: 'set-group-text',
    text: '@Bob hi @Eve',
    mentions: [
      { key: 'b', start: 0, end: 4 },
      { key: 'e', start: 8, end: 12 },
    ],
  })
})

it('keeps the text of somebody who may not send', async () => {
  const { control, shown, sent } = await open()
  control.writing.update({ canSend: false })
  await control.changeText('hello?')
  await control.submit()
  expect([shown(), sent()]).toEqual(['hello?', []])
})
