/*
 * Keeps the lists of media, files and links shared in a group, made from the messages its open
 * chat has loaded. The page asks for a refresh, the tab shows as loading, and a run once per turn
 * reads the rows and publishes the list or an error code. Each list comes with a private map from
 * its keys to the messages behind them, by which later requests to locate an item or renew a
 * thumbnail are resolved. Thumbnails are held as tiles that have to be released when they are
 * replaced or the flow closes.
 */
import {
  type ChatMessage,
  createMediaAggregate,
  type MediaEntry,
  mediaItemSize,
  rowOf,
} from '@quorl/app-core/domains/message'
import { hasCode, linkifySegments } from '@quorl/app-core/lib'
import type {
  GroupFileRow,
  GroupLinkRow,
  GroupMediaCommand,
  GroupMediaItem,
  GroupMediaMonth,
  GroupMediaSnapshot,
} from '../../../../bridge/groups/index.ts'
import type { BridgeResult, ErrorCode, SnapshotChange } from '../../../../bridge/index.ts'
import { type MessageName, oncePerTurn } from '../../../account/data/index.ts'
import { desktopTrace } from '../../../desktop/log/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import {
  createFlowState,
  createReceipts,
  createTokens,
  DONE,
  type FormFlow,
  failure,
  publicCode,
} from '../../../ipc/index.ts'
import { messageContent, type ThreadPorts } from '../../chat/index.ts'
import { type ChatFiles, chatAssetName, createTiles } from '../../media/index.ts'
import { groupMessageVisible } from './group-rows.ts'
import type { PageIds } from './page-ids.ts'

type Tab = GroupMediaSnapshot['tab']

interface Entry {
  readonly message: MessageName
  /** Of pictures and films. */
  readonly media?: MediaEntry
}

type Tile = ReturnType<ReturnType<typeof createTiles>>

export interface GroupMediaFlow extends FormFlow<GroupMediaCommand> {
  retryThumbnail(key: string): Promise<BridgeResult>
  /** The chat is over, and the page hears of it. */
  end(): void
}

export interface GroupMediaPorts {
  /** Of the open chat. It fails once that is over. */
  readonly chat: () => ThreadPorts
  readonly files: ChatFiles
  readonly ids: PageIds
  nameOf(row: ChatMessage): string
  emit(change: SnapshotChange<unknown>): void
}

/**
 * All three lists stay "loading" until the page sends a refresh: neither the start nor a change of
 * tab reads anything.
 */
const FIRST: GroupMediaSnapshot = {
  tab: 'media',
  media: { status: 'loading' },
  files: { status: 'loading' },
  links: { status: 'loading' },
  locate: { status: 'idle' },
}

/**
 * Codes that the page may see as they are. Any other error is replaced by the general code given
 * where it is caught.
 */
const PUBLIC: readonly ErrorCode[] = [
  'ERR_ARGUMENT',
  'ERR_DESKTOP_STOPPED',
  'ERR_FORBIDDEN',
  'ERR_MESSAGE_NOT_FOUND',
  'ERR_STALE_SESSION',
  'ERR_UNAUTHENTICATED',
]

const monthOf = (year: number, month: number) => `${year}-${String(month).padStart(2, '0')}`

/**
 * Months get a neutral title instead of words in some language: year 2024 and month 3 become
 * "2024-03".
 */
const { collectMedia, collectLinks } = createMediaAggregate({
  t: (_, { y, mon }) => monthOf(y, mon),
})

/**
 * What was shared in a group, as far as its open chat has loaded it. Each tab is read when the page asks
 * for it, and named to it as the chat names it.
 */
export function createGroupMedia(ports: GroupMediaPorts): GroupMediaFlow {
  const { chat, files, ids, nameOf, emit } = ports
  // Taken once, as they belong to the chat for good. The conversation and its messages go through
  // `chat()` again each time, so that a chat that is over is noticed.
  const { scope, window, data } = chat()
  const { shownAs } = data.messageNames
  const tokens = createTokens()
  const state = createFlowState(scope.session, FIRST, emit)
  const tileOf = createTiles(files, { data, scope, window })
  /** Whose entries the page has, by tab and key. */
  let entries: Partial<Record<Tab, ReadonlyMap<string, Entry>>> = {}
  // The tiles on the page, by the same keys as the media entries. Whoever takes one out of use has
  // to release it.
  let tiles = new Map<string, NonNullable<Tile>>()
  const loading = new Set<Tab>()
  const receipts = createReceipts({
    codeOf: (error) => publicCode(error, (code) => PUBLIC.includes(code), 'ERR_GROUP_MEDIA_LOAD'),
  })

  const conversation = () => chat().readConversation().conversation

  /** Notices and what nobody can read have nothing in them. */
  function rows(): readonly ChatMessage[] {
    const open = conversation()
    return open.messages.filter(
      (row) => !row.undecryptable && !row.system && groupMessageVisible(row, open),
    )
  }

  /** Nothing where it was deleted since the list was read. */
  function placeOf(message: MessageName): string | undefined {
    try {
      return ids.message(shownAs(chat().getMessage(message).id))
    } catch (error) {
      // Only a missing message counts as an answer. Other errors, such as that of a closed chat,
      // go on to the caller.
      if (hasCode(error, 'ERR_MESSAGE_NOT_FOUND')) return undefined
      throw error
    }
  }

  /** Whoever sent a preview may claim any page: it has to be the first that the text names. */
  function withOwnPreview(row: ChatMessage): ChatMessage[] {
    const { plain, summary } = messageContent(row)
    if (!plain) return []
    const { linkPreview } = row
    const named = linkifySegments(summary).find(({ url }) => url)?.url
    // Both addresses are compared in parsed form, so that a host with and without its final slash
    // is the same. Where either can't be parsed, the preview is dropped.
    const first = named && URL.parse(named)?.href
    const isNamed = linkPreview && first && URL.parse(linkPreview.url)?.href === first
    // The row goes on without its preview if that names another page. Otherwise the preview takes
    // the address as the text has it.
    return [{ ...row, linkPreview: isNamed ? { ...linkPreview, url: named } : undefined }]
  }

  // The tab and the index are part of it, because one message can have several items and appear
  // under more than one tab.
  const keyOf = (tab: Tab, message: MessageName, index: number, url: string | null = null) =>
    tokens(tab, message, index, url)

  function makeTile({ item, localUri }: MediaEntry): Tile {
    const isFilm = item.mime.startsWith('video/')
    const { attachmentMedia } = data
    const asset = { item, kind: isFilm ? 'video' : 'image' } as const
    return attachmentMedia && tileOf(attachmentMedia, asset, localUri)
  }

  function readMedia(found: Map<string, Entry>): GroupMediaMonth[] {
    const next = new Map<string, NonNullable<Tile>>()
    const months = collectMedia(rows(), 'media').map(({ title, entries }) => ({
      month: title,
      items: entries.map((media): GroupMediaItem => {
        const { msgId, index, item, ts } = media
        const message = shownAs(msgId)
        const key = keyOf('media', message, index)
        const tile = makeTile(media)
        if (tile) next.set(key, tile)
        found.set(key, { message, media })
        return {
          key,
          messageId: ids.message(message),
          assetId: ids.asset(`${message}/${index}`),
          sentAt: ts,
          thumbnailUrl: tile?.url,
          mediaType: item.mime.startsWith('video/') ? 'video' : 'image',
          durationMs: item.durationMs,
        }
      }),
    }))
    // The old tiles are let go only when the new list is complete. If reading fails before this,
    // they stay as they were.
    releaseTiles(next)
    return months
  }

  function releaseTiles(next = new Map<string, NonNullable<Tile>>()): void {
    for (const tile of tiles.values()) tile.release()
    tiles = next
  }

  const readFiles = (found: Map<string, Entry>): GroupFileRow[] =>
    collectMedia(rows(), 'file').flatMap(({ entries }) =>
      entries.flatMap(({ msgId, index, item, name, ts }) => {
        const row = rowOf(conversation(), msgId)
        // The sender's name comes from the row, so a file whose row can't be found is left out.
        if (!row) return []
        const message = shownAs(msgId)
        const key = keyOf('files', message, index)
        found.set(key, { message })
        return {
          key,
          messageId: ids.message(message),
          assetId: ids.asset(`${message}/${index}`),
          sentAt: ts,
          name: chatAssetName('file', item.mime, name),
          size: mediaItemSize(item),
          sender: nameOf(row),
        }
      }),
    )

  function readLinks(found: Map<string, Entry>): GroupLinkRow[] {
    const counts = new Map<string, number>()
    return collectLinks(rows().flatMap(withOwnPreview)).flatMap(({ entries }) =>
      entries.flatMap(({ msgId, preview, ts }) => {
        const { url, title, desc } = preview
        if (!URL.canParse(url)) return []
        const message = shownAs(msgId)
        // Numbers the links within their message: two in one message get 0 and 1. Addresses that
        // can't be parsed were skipped before and use up no number.
        const index = counts.get(msgId) ?? 0
        counts.set(msgId, index + 1)
        const key = keyOf('links', message, index, url)
        found.set(key, { message })
        return { key, messageId: ids.message(message), url, title, summary: desc, sentAt: ts }
      }),
    )
  }

  function read(tab: Tab): void {
    const found = new Map<string, Entry>()
    const list = { media: readMedia, files: readFiles, links: readLinks }[tab](found)
    // Set before publishing, so that each key the page receives can already be resolved. If the
    // reader throws, the tab keeps its former entries.
    entries = { ...entries, [tab]: found }
    state.publish({ ...state.data, [tab]: { status: 'ready', value: list } })
  }

  const settle = oncePerTurn(() => {
    // Several refreshes of a tab in one turn leave one entry in the set and so cause one reading.
    // Errors are caught for each tab, and one that fails doesn't hold up the others.
    for (const tab of loading) {
      loading.delete(tab)
      if (state.isClosed) return
      try {
        read(tab)
      } catch (error) {
        const code = publicCode(error, (own) => PUBLIC.includes(own), 'ERR_GROUP_MEDIA_LOAD')
        desktopTrace('group.media', { stage: 'refresh', tab, code })
        state.publish({ ...state.data, [tab]: { status: 'failed', error: { code } } })
      }
    }
  })

  function locate(requestId: string, key: string): void {
    // Only keys of the tab now shown are accepted. An unknown key is an error, whereas a known one
    // whose message was deleted is published as "missing".
    const entry = entries[state.data.tab]?.get(key)
    if (!entry) throw new DesktopSessionError('ERR_ARGUMENT')
    const found = placeOf(entry.message)
    state.publish({
      ...state.data,
      locate: found
        ? { status: 'found', requestId, messageId: found }
        : { status: 'missing', requestId },
    })
  }

  function refresh(tab: Tab): void {
    state.publish({ ...state.data, [tab]: { status: 'loading' } })
    loading.add(tab)
    settle()
  }

  function run(requestId: string, command: GroupMediaCommand): undefined {
    // The result isn't used: this fails once the chat is over, before any command changes the
    // state.
    conversation()
    if (command.action === 'locate') locate(requestId, command.key)
    else if (command.action === 'refresh') refresh(state.data.tab)
    else state.publish({ ...state.data, tab: command.tab, locate: { status: 'idle' } })
  }

  async function renewTile(key: string): Promise<void> {
    const { tab, media: months } = state.data
    const entry = entries.media?.get(key)
    // Thumbnails are renewed only while the media tab is shown and its list is ready, and only for
    // a key from that list.
    if (tab !== 'media' || months.status !== 'ready' || !entry?.media) {
      throw new DesktopSessionError('ERR_ARGUMENT')
    }
    const { message, media } = entry
    const { item, localUri } = media
    const isFilm = item.mime.startsWith('video/')
    const picture = data.attachmentMedia.thumbnail(item, localUri, isFilm)
    if (!picture) throw new DesktopSessionError('ERR_PREVIEW_FAILED')
    // Waits for the picture before touching the tile, so a failed read leaves the old one in
    // place.
    await picture.read()
    chat().getMessage(message) // fails where it was deleted meanwhile
    // Read again, since the list may have changed during the wait. The `months` from above would
    // bring back old items.
    const now = state.data.media
    // Compares the entry itself and not just its key: a refresh makes new entries, so even the
    // same picture under the same key counts as stale here.
    if (entries.media?.get(key) !== entry || now.status !== 'ready') {
      throw new DesktopSessionError('ERR_STALE_SESSION')
    }
    // The page tries again only what has another address.
    tiles.get(key)?.release()
    const tile = makeTile(media)
    if (tile) tiles.set(key, tile)
    // Copies the months and replaces the address of the one item. The others keep their records.
    const value = now.value.map(({ month, items }) => ({
      month,
      items: items.map((each) => (each.key === key ? { ...each, thumbnailUrl: tile?.url } : each)),
    }))
    state.publish({ ...state.data, media: { status: 'ready', value } })
  }

  return {
    start() {},
    snapshot: state.snapshot,
    execute: (requestId, command) => receipts(requestId, command, () => run(requestId, command)),

    // Errors end up in the result instead of rejecting, and what isn't public becomes
    // ERR_PREVIEW_FAILED.
    async retryThumbnail(key) {
      try {
        conversation()
        await renewTile(key)
        return DONE
      } catch (error) {
        const code = publicCode(error, (own) => PUBLIC.includes(own), 'ERR_PREVIEW_FAILED')
        desktopTrace('group.media', { stage: 'retry-thumbnail', code })
        return failure(code)
      }
    },

    end: state.invalidate,

    close() {
      // Closed before the tiles are released, so that a reading still due stops at `isClosed` and
      // makes no new ones.
      state.close()
      releaseTiles()
    },
  }
}
