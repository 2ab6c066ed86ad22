/*
 * Builds the lists behind a conversation's media, file and link tabs from its rows. Rows pass
 * isWritten, then mediaOf or linksOf turns each one into entries that carry the message id and
 * time, and byMonth sorts these and cuts them into titled sections. Nothing is kept between calls,
 * so a caller passes the rows again once they have changed.
 */
import { displayHost, linkifySegments } from '../../../../lib/index.ts'
import type { LinkPreview } from '../../chat/wire/index.ts'
import {
  contentOf,
  type MediaItem,
  mediaFrameItems,
  mediaItemReady,
  parseMedia,
} from '../../frames/index.ts'
import type { ChatMessage } from '../../timeline/index.ts'

const TABS = ['media', 'file', 'link'] as const

export type MediaTab = (typeof TABS)[number]

const TAB_LABEL: Readonly<Record<MediaTab, string>> = {
  media: '媒体',
  file: '文件',
  link: '链接',
}

const EMPTY_TEXT: Readonly<Record<MediaTab, string>> = {
  media: '暂无媒体',
  file: '暂无文件',
  link: '暂无链接',
}

/**
 * A voice frame is in neither list, so it is neither shown nor counted. Links do not come from
 * frames: collectMedia with 'link' gives an empty list, and collectLinks does that work.
 */
const TYPES: Readonly<Record<MediaTab, readonly string[]>> = {
  media: ['image', 'video'],
  file: ['file'],
  link: [],
}

interface SharedEntry {
  readonly msgId: string
  readonly ts: number
}

export interface MediaEntry extends SharedEntry {
  /** Its place in the message. */
  readonly index: number
  readonly item: MediaItem
  readonly name?: string
  /** Where it lies on this device. */
  readonly localUri?: string
}

export interface LinkEntry extends SharedEntry {
  readonly preview: LinkPreview
}

export interface MediaSection<Entry = MediaEntry | LinkEntry> {
  readonly title: string
  readonly entries: readonly Entry[]
}

export interface MediaAggregatePorts {
  t(text: string, values: Readonly<Record<string, number>>): string
}

const isWritten = ({ undecryptable, system }: ChatMessage): boolean => !undecryptable && !system

/** Only what a person has written: frames hold more than that. */
function addressesIn(text: string): string[] {
  const content = contentOf(text)
  if (content.kind !== 'words') return []
  return linkifySegments(content.words).flatMap(({ url }) => url ?? [])
}

function mediaOf(row: ChatMessage, types: readonly string[]): MediaEntry[] {
  const frame = parseMedia(row.text)
  if (!frame || !types.includes(frame.mediaType)) return []
  const { pendingMediaUris, mediaUris, mediaUri } = row
  return mediaFrameItems(frame).flatMap((item, index) => {
    // The index still counts an item that is left out here: if the first of three is not ready,
    // the others keep 1 and 2, which the lookups of their local files rely on.
    if (!mediaItemReady(item)) return []
    const single = index === 0 ? mediaUri : undefined
    // A source that waits to be sent goes before the stored copies. mediaUri can stand only for
    // the first item, so a second picture found in neither list has no localUri.
    const localUri = pendingMediaUris?.[index] ?? mediaUris?.[index] ?? single
    return [{ msgId: row.id, index, item, name: frame.name, ts: row.ts, localUri }]
  })
}

function linksOf({ id: msgId, ts, text, linkPreview }: ChatMessage): LinkEntry[] {
  // The preview's own address is dropped from the text's, or it would be listed twice. The match
  // is exact: another spelling of it stays as a second entry.
  const bare = addressesIn(text)
    .filter((url) => url !== linkPreview?.url)
    .map((url) => ({ url, siteName: displayHost(url) }))
  return [...(linkPreview ? [linkPreview] : []), ...bare].map((preview) => ({ msgId, preview, ts }))
}

/** What has been shared in a conversation, the newest first, by month. */
export function createMediaAggregate({ t }: MediaAggregatePorts) {
  function monthTitle(ts: number): string {
    const date = new Date(ts)
    return t('{y} 年 {mon} 月', { y: date.getFullYear(), mon: date.getMonth() + 1 })
  }

  function byMonth<Entry extends SharedEntry>(entries: readonly Entry[]): MediaSection<Entry>[] {
    const sections: { title: string; entries: Entry[] }[] = []
    for (const entry of entries.toSorted((a, b) => b.ts - a.ts)) {
      const title = monthTitle(entry.ts)
      const last = sections.at(-1)
      // Comparing with the last section is enough, since sorted entries of one month are
      // neighbours. The title is the key, so it must keep the year: without it, May 2024 would run
      // into May 2023 if nothing lay between.
      if (last?.title === title) last.entries.push(entry)
      else sections.push({ title, entries: [entry] })
    }
    return sections
  }

  const collect = (rows: readonly ChatMessage[], tab: MediaTab): MediaEntry[] =>
    rows.filter(isWritten).flatMap((row) => mediaOf(row, TYPES[tab]))

  return {
    TABS,
    TAB_LABEL,
    EMPTY_TEXT,
    monthTitle,
    collectMedia: (rows: readonly ChatMessage[], tab: MediaTab) => byMonth(collect(rows, tab)),
    // Counts items, not messages: an album of three ready pictures adds 3. Links are left out.
    countMedia: (rows: readonly ChatMessage[]): number =>
      collect(rows, 'media').length + collect(rows, 'file').length,
    collectLinks: (rows: readonly ChatMessage[]) =>
      byMonth(rows.filter(isWritten).flatMap(linksOf)),
  }
}
