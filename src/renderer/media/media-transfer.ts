import { formatBytes } from '@quorl/ui-shared/formatters'
import { useSyncExternalStore } from 'react'
import type { AssetDownload, ChatAsset } from '../../bridge/chat/index.ts'
import { type OpenChat, t } from '../chat/index.ts'
import { fileText, formatPercent } from './media-text.ts'

export type Downloads = Readonly<Record<string, AssetDownload | undefined>>

/** What stands over files that are not here. */
export interface MediaTransfer {
  readonly status: 'not-downloaded' | 'downloading' | 'failed'
  /** What a press does. */
  readonly label: string
  readonly detail: string
}

/** It is never told as done while something is still missing. */
const MOST = 0.99

export const formatProgress = (completed: number, total: number): string =>
  formatPercent(total > 0 ? Math.min(MOST, completed / total) : 0)

/** What is missing of these files, taken together; nothing if they are all here. */
export function mediaTransfer(
  assets: readonly Pick<ChatAsset, 'id' | 'bytes'>[],
  downloads: Downloads,
): MediaTransfer | undefined {
  const states = assets.map(({ id }) => downloads[id])
  if (states.every((state) => state?.status === 'downloaded')) return
  let total = 0
  let completed = 0
  for (const [index, { bytes }] of assets.entries()) {
    const state = states[index]
    total += state?.status === 'downloading' ? state.totalBytes : bytes
    if (state?.status === 'downloaded') completed += bytes
    if (state?.status === 'downloading') completed += state.completedBytes
  }
  if (states.some((state) => state?.status === 'downloading')) {
    const detail = formatProgress(completed, total)
    return { status: 'downloading', label: fileText.cancelDownload, detail }
  }
  if (states.some((state) => state?.status === 'failed')) {
    return { status: 'failed', label: t('重试'), detail: t('重试') }
  }
  return { status: 'not-downloaded', label: t('下载'), detail: formatBytes(total) }
}

const textOf = (state: AssetDownload | undefined): string =>
  state?.status === 'downloading'
    ? `${state.completedBytes}/${state.totalBytes}`
    : (state?.status ?? '')

/** Draws a message anew only for what happens to its own files: a chat may have thousands. */
export function useDownloads(
  { thread: { view } }: OpenChat,
  assets: readonly Pick<ChatAsset, 'id'>[],
): Downloads {
  const read = () => view.get().page?.downloads ?? {}
  useSyncExternalStore(view.subscribe, () => {
    const downloads: Downloads = read()
    return assets.map(({ id }) => textOf(downloads[id])).join()
  })
  return read()
}
