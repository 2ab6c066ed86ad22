/*
 * Checks how one page pull chooses the place where the next one begins, against a store made of
 * mocks that serves a single page. Messages are named by letters whose character codes are their
 * clocks, so alphabetical order is conversation order. Each pull starts from the cursor 'before',
 * and the cursors it hands back are collected for comparison. The cases cover held messages, an
 * aborted batch, an unreadable message, a store that makes no progress, and failed requests.
 */
import { expect, it, vi } from 'vitest'
import { type PulledMessage, type PullIndex, ServiceError } from '../../../../gateways/index.ts'
import { asRecord, bytesToB64, hexToB64, utf8 } from '../../../../lib/index.ts'
import { MSG_TYPE } from '../../../../lib/proto/index.ts'
import { createMessageDeps } from '../dependencies.ts'
import type { DecryptorDeps } from '../receive/index.ts'
import { quiet } from '../receive/testing/scenes.ts'
import { createPagePull, type PagePorts } from './store-page.ts'
import { createSyncTiming } from './sync-timing.ts'

const PEER = `did:vq:${'ab'.repeat(16)}`
const { MESSAGE, READ } = MSG_TYPE
const END: PullIndex = { hlc: 'the end' }

/** Named by the letter that stands for its clock. */
const message = (name: string, messageType: number = MESSAGE): PulledMessage => ({
  sender: utf8(''),
  receiver: utf8(''),
  deviceId: utf8('device'),
  seq: 7,
  hlc: { l: name.charCodeAt(0), c: 0 },
  timestamp: 0,
  serverTimestamp: 0,
  messageType,
  bundle: { wraps: [], body: utf8('') } as unknown as PulledMessage['bundle'],
})

/** A store with one page, and a gate that holds those of these names. */
function store(page: PulledMessage[], held = '') {
  // Several letters in held would hold several messages; the empty string holds none.
  const isHeld = ({ hlc }: PulledMessage) => held.includes(String.fromCharCode(hlc.l))
  const cursors: (PullIndex | undefined)[] = []
  const ports = {
    pullMessages: vi.fn<PagePorts['pullMessages']>(async () => ({
      messages: page.map((_, index) => ({ index })),
      maxPullIndex: END,
      reachedEnd: true,
    })),
    // The store answers with bare indexes, and this turns each back into the very object from the
    // page. That identity matters: pendingOnPage is a Set of those objects, and a copy would never
    // be found in it.
    parsePulled: (json) => page[Number(asRecord(json).index)],
    resolveStoreForSession: async () => 'https://store.example',
    invalidateSwarmCache: vi.fn(async () => {}),
    // Begins at 'before' on every pull and does not carry the last result over, so each test sees
    // only what its own pull decided.
    async withCursor(_owner, _address, pull) {
      const result = await pull({ hlc: 'before' })
      cursors.push(result.nextCursor)
      return result
    },
    receiptTrace: () => () => {},
    noteReceiptArrival() {},
    receiveBatch: vi.fn<PagePorts['receiveBatch']>(async () => ({
      outcome: 'committed',
      messages: [],
      gapPending: held !== '',
      pendingOnPage: new Set(page.filter(isHeld)),
    })),
    timing: createSyncTiming(createMessageDeps()),
  } satisfies PagePorts
  // Just the fields that pullPage itself reads; the rest goes unread because receiveBatch is a
  // mock.
  const deps = {
    self16: new Uint8Array(16),
    session: { did: `did:vq:${'00'.repeat(16)}`, deviceId: '5e'.repeat(16) },
  } as unknown as DecryptorDeps
  return { ports, cursors, pull: () => createPagePull(ports)(deps, PEER) }
}

/**
 * The expected cursor, written out by hand. The clock takes ten bytes: eight for l and two for the
 * counter, so 'a' (0x61) gives 00000000000000610000 in hex before it becomes base64.
 */
const placeOf = (name: string): PullIndex => ({
  hlc: hexToB64(`${'00'.repeat(7)}${name.charCodeAt(0).toString(16)}0000`),
  senderDeviceId: bytesToB64(utf8('device')),
  senderSeq: '7',
})

// Each row gives a page, the held letters and the expected cursor. In the late case the page
// arrives as b, a, c with c held; sorted it is a, b, c, so the cursor is b, although a stands
// directly before c on the page. Where the first is held nothing precedes it, hence undefined.
it.each([
  ['nothing is held', [message('a'), message('b')], '', END],
  ['the second is held', [message('a'), message('b'), message('c')], 'b', placeOf('a')],
  [
    'a receipt stands before it',
    [message('a'), message('b', READ), message('c')],
    'c',
    placeOf('a'),
  ],
  ['it came late and stands first', [message('b'), message('a'), message('c')], 'c', placeOf('b')],
  ['the first is held', [message('a'), message('b')], 'a', undefined],
])('goes on before the first message that is held: %s', async (_, page, held, cursor) => {
  const { cursors, pull } = store(page, held)
  expect(await pull()).toMatchObject({ reachedEnd: held === '', aborted: false })
  expect(cursors).toEqual([cursor])
})

// An aborted batch must not move the cursor, even though the store answered with END and nothing
// is marked as pending.
it('begins at the same place again when nothing of the page could be kept', async () => {
  const { ports, cursors, pull } = store([message('a')])
  const nothing = { messages: [], gapPending: false, pendingOnPage: new Set<PulledMessage>() }
  ports.receiveBatch.mockResolvedValue({ ...nothing, outcome: 'aborted' })
  expect(await pull()).toEqual({ messages: [], reachedEnd: false, aborted: true })
  expect(cursors).toEqual([undefined])
})

it('leaves out what makes no sense, and goes on behind it', async () => {
  quiet()
  const { ports, cursors, pull } = store([message('a'), message('b')])
  // Only the first message fails to parse. The batch then holds b alone, and the cursor still
  // moves to END, so a message that cannot be read does not block the conversation.
  vi.spyOn(ports, 'parsePulled').mockThrowOnce(new Error('proto: unsupported wire type 3'))
  await pull()
  expect([ports.receiveBatch.mock.calls[0][1], cursors]).toEqual([[message('b')], [END]])
})

it('does not call it progress when a store without an end answers the same place', async () => {
  const { ports, pull } = store([])
  // Equal in content to the starting cursor but another object, so a comparison by reference would
  // miss it.
  const maxPullIndex = { hlc: 'before' }
  ports.pullMessages.mockResolvedValue({ messages: [], maxPullIndex, reachedEnd: false })
  expect((await pull()).nextCursor).toBeUndefined()
})

it('looks for the store anew when it has moved, once', async () => {
  const { ports, pull } = store([])
  ports.pullMessages.mockRejectedValueOnce(new ServiceError('ERR_WRONG_SHARD'))
  await pull()
  // Both requests ask from the same place: the retry repeats the page instead of skipping it.
  expect(ports.pullMessages.mock.calls.map(([, { startToPullIndex }]) => startToPullIndex)).toEqual(
    [{ hlc: 'before' }, { hlc: 'before' }],
  )
  expect(ports.invalidateSwarmCache).toHaveBeenCalledOnce()
  // From here on every request fails, and the error has to come out of the pull unchanged.
  ports.pullMessages.mockRejectedValue(new ServiceError('ERR_TIMEOUT'))
  await expect(pull()).rejects.toThrow('ERR_TIMEOUT')
})
