/*
 * Tests createMediaOutgoing together with the sending of texts, on one state, with the relay, the
 * uploads and the disk faked. Each test calls outgoing() for a fresh set, overrides the ports it
 * is about, and reads the result from `sent`, the rows or markSendFailed. Upload and source ports
 * that a test does not give reject, so a call nobody expected fails the send. Sending goes on
 * after the calls return, which is why the tests wait or move fake time before they check.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import { AppCoreError } from '../../../../lib/index.ts'
import { frameMedia } from '../../frames/index.ts'
import {
  createMediaSizeInspector,
  type MediaSender,
  type PendingSources,
} from '../../media/index.ts'
import { createOutgoingMessages } from '../outgoing.ts'
import { CONVERSATION, deliveryBy } from '../testing/delivery.ts'
import { createMediaOutgoing } from './outgoing.ts'

// Stands here and not at the end of a test, so that one that fails does not leave its fake clock
// to the next.
afterEach(() => {
  vi.useRealTimers()
})

const REF = { ck: 'a', nonce: 'b', sha256: 'c', size: 1 }
const PICTURE = frameMedia({ ref: REF, mediaType: 'image', mime: 'image/jpeg' })

interface Given extends Partial<PendingSources & Pick<MediaSender, 'prepareImageFrame'>> {
  readonly flushWrites?: () => Promise<boolean>
}

function outgoing({ flushWrites, prepareImageFrame, ...sources }: Given = {}) {
  const sent: string[] = []
  // Each attempt takes one entry from cuts: 'before' breaks it without a number, 'after' once a
  // number is noted. With none left, the attempt succeeds.
  const relay = { isConnected: true, cuts: [] as ('before' | 'after')[] }
  const { state, ports } = deliveryBy(async (_, text, { rememberSeq }) => {
    const cut = relay.cuts.shift()
    // Has to come before the throw: publishing learns from this call that the message may have got
    // through, and then does not repeat it by itself.
    if (cut === 'after') await rememberSeq?.(1)
    if (cut) throw new AppCoreError('ERR_WAKU_NOT_CONNECTED', 'gone')
    sent.push(text)
    return { seq: sent.length, deviceHex: '0d'.repeat(16) }
  })
  const shared = {
    ...ports,
    nextId: () => ({ id: state.nextLocalId('m'), sequence: state.idSequence }),
    reviveConversation() {},
    isOnItsWay: () => true,
  }
  const unexpected = () => Promise.reject(new Error('not expected'))
  const markSendFailed = vi.fn()
  const { sendExistingMedia, sendAlbumMessage, sendMediaMessage } = createMediaOutgoing(state, {
    ...shared,
    isConnected: () => relay.isConnected,
    markSendFailed,
    noteNumber() {},
    numberFor: () => undefined,
    isPersistReady: () => true,
    flushWrites: flushWrites ?? (async () => true),
    mediaUpload: {
      prepareImageFrame: prepareImageFrame ?? unexpected,
      prepareFileFrame: unexpected,
      prepareVideoFrame: unexpected,
      prepareVoiceFrame: unexpected,
    },
    sizes: createMediaSizeInspector(async () => ({ exists: true, isDirectory: false, size: 1 })),
    pendingSources: {
      retainPendingSources: unexpected,
      retainPendingFile: unexpected,
      archivePendingSources: unexpected,
      removePendingSources: unexpected,
      ...sources,
    },
    work: { track: (operation) => operation(), signal: () => new AbortController().signal },
  })
  const { sendMessage } = createOutgoingMessages(state, {
    ...shared,
    sendExistingMedia,
    schedulePreview() {},
    revokeIdentity: unexpected,
  })
  const rows = () => state.snapshot().flatMap(({ messages }) => messages)
  const sends = { sendExistingMedia, sendAlbumMessage, sendMediaMessage, sendMessage }
  return { ...sends, markSendFailed, sent, relay, rows }
}

it('sends a forwarded picture before the text behind it', async () => {
  const { sendMessage, sent } = outgoing()
  // The frame is ready, so send reaches texts.enqueue without awaiting anything first. The picture
  // therefore has its place before the next line queues its text.
  sendMessage(CONVERSATION, PICTURE)
  sendMessage(CONVERSATION, 'look')
  await vi.waitFor(() => expect(sent).toHaveLength(2))
  expect(sent).toEqual([PICTURE, 'look'])
})

it('waits for a connection that is still coming', async () => {
  vi.useFakeTimers()
  const { sendExistingMedia, sent, relay } = outgoing()
  relay.isConnected = false
  sendExistingMedia(CONVERSATION, PICTURE)
  // Publishing looks 240 times, 250 ms apart, so it waits up to 60 seconds. After 40 of them about
  // 80 looks are left, and the next second holds four.
  await vi.advanceTimersByTimeAsync(40_000)
  expect(sent).toEqual([])
  relay.isConnected = true
  await vi.advanceTimersByTimeAsync(1000)
  expect(sent).toEqual([PICTURE])
})

it.each([
  ['sends a picture again whose connection went before it had a number', 'before', 1],
  ['leaves a picture to the user that may have got through', 'after', 0],
] as const)('%s', async (_, cut, count) => {
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockReturnValueOnce()
  const { sendExistingMedia, sent, relay } = outgoing()
  // Only the first attempt is cut and a second would succeed, so the count tells whether there was
  // one: 1 after 'before', 0 after 'after'.
  relay.cuts.push(cut)
  sendExistingMedia(CONVERSATION, PICTURE)
  await vi.advanceTimersByTimeAsync(1000)
  expect(sent).toHaveLength(count)
})

it('ends the other uploads of an album when one has failed', async () => {
  const signals: (AbortSignal | undefined)[] = []
  const { sendAlbumMessage, markSendFailed } = outgoing({
    prepareImageFrame(uri, { signal }) {
      signals.push(signal)
      // The upload of 'b' never settles by itself, so only its signal can show that it was told to
      // end.
      return uri === 'a' ? Promise.reject(new Error('refused')) : new Promise(() => {})
    },
  })
  const picks = ['a', 'b'].map((uri) => ({ uri, mime: 'image/jpeg' }))
  await sendAlbumMessage(CONVERSATION, picks)
  await vi.waitFor(() => expect(markSendFailed).toHaveBeenCalled())
  expect(signals.map((signal) => signal?.aborted)).toEqual([true, true])
})

it('shows no message for a file that the disk has no room to send', async () => {
  vi.spyOn(console, 'warn').mockReturnValueOnce()
  const full = Object.assign(new Error('full'), { code: 'ERR_MEDIA_STORAGE_FULL' })
  const { sendMediaMessage, rows } = outgoing({ retainPendingFile: () => Promise.reject(full) })
  // The size matters: without one, retainFile returns before it reaches the port that rejects.
  const file = { kind: 'file', name: 'a.txt', size: 1 } as const
  // The file is retained before the row is inserted, so the caller gets the very error and no row
  // has to be taken back.
  await expect(sendMediaMessage(CONVERSATION, 'a', 'text/plain', 0, 0, file)).rejects.toBe(full)
  expect(rows()).toEqual([])
})

describe('on a full disk, a picture', () => {
  // The three changes are the flush before the upload, the storing of the uploaded frame, and the
  // storing of the archived paths. Sources are removed only after the third, so a failure at any
  // of them leaves them in place.
  it.each([1, 2, 3])('stays here with its source if change %i cannot be stored', async (full) => {
    let changes = 0
    const removePendingSources = vi.fn()
    const { sendMediaMessage, markSendFailed, sent } = outgoing({
      flushWrites: async () => ++changes !== full,
      prepareImageFrame: async () => PICTURE,
      archivePendingSources: async () => ['kept'],
      removePendingSources,
    })
    await sendMediaMessage(CONVERSATION, 'a', 'image/jpeg')
    await vi.waitFor(() => expect(markSendFailed).toHaveBeenCalled())
    expect(sent).toEqual([])
    expect(removePendingSources).not.toHaveBeenCalled()
  })

  it('leaves, and keeps its source if there is no other copy', async () => {
    const removePendingSources = vi.fn()
    const { sendMediaMessage, sent, rows } = outgoing({
      prepareImageFrame: async () => PICTURE,
      // Giving back the same uri means that no separate copy was made. archive then stops before
      // it changes the row, as removing the source would delete the only file.
      archivePendingSources: async (uris) => [...uris],
      removePendingSources,
    })
    await sendMediaMessage(CONVERSATION, 'a', 'image/jpeg')
    await vi.waitFor(() => expect(sent).toHaveLength(1))
    expect(removePendingSources).not.toHaveBeenCalled()
    expect(rows()).toMatchObject([{ mediaUri: 'a', pendingMediaUris: ['a'] }])
  })
})
