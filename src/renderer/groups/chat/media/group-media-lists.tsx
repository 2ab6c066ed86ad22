/*
 * Draws the rows of the files tab and the links tab. Both lists share one row pattern: a click
 * runs an action, and the menu trigger reports the row's key with an anchor to the dialog. The
 * helpers in between turn raw values into short text, such as sizes, dates, badges and addresses.
 * Neither list handles emptiness, which the dialog's panel deals with beforehand.
 */
import {
  createTimeFormatters,
  formatBytes,
  formatClockTime,
  formatFileNameForDisplay,
  splitFileNameDisplay,
} from '@quorl/ui-shared/formatters'
import { directionOf, fill, text, type UiLocale } from '@quorl/ui-shared/i18n'
import type { AssetDownload } from '../../../../bridge/chat/index.ts'
import type { GroupFileRow, GroupLinkRow } from '../../../../bridge/groups/index.ts'
import { messageMenuTrigger } from '../../../chat/index.ts'
import type { GroupMediaActions, OpenEntryMenu } from './group-media.ts'

interface ListProps {
  locale: UiLocale
  actions: GroupMediaActions
  onOpenMenu: OpenEntryMenu
}

const SHORT: Readonly<Record<string, string>> = { DOCX: 'DOC', XLSX: 'XLS' }

/** What a file is, as the end of its name says it. */
function Badge({ name, locale }: { name: string; locale: UiLocale }) {
  // 'report.docx' gives 'DOCX', which SHORT cuts to 'DOC'; an extension that isn't in SHORT stays
  // as it is. A name without one gets the translated word for a file, and data-word marks that
  // case for the styles.
  const extension = splitFileNameDisplay(name).extension.slice(1).toUpperCase()
  return (
    <span className="group-media-badge" data-word={extension === ''}>
      {SHORT[extension] ?? (extension || text(locale, '文件'))}
    </span>
  )
}

/**
 * Drops a decimal that says nothing: '3.0 MB' becomes '3 MB', while '3.5 MB' stays.
 */
const sizeOf = (bytes: number): string => formatBytes(bytes).replace('.0 ', ' ')

/**
 * Today's files show the time, yesterday's the word for it, and others month and day without the
 * year.
 */
function dateOf(sentAt: number, locale: UiLocale): string {
  const { sameDay } = createTimeFormatters(
    (key, values = {}) => fill(text(locale, key), values),
    Date.now,
  )
  const yesterday = new Date()
  // Steps back by a calendar day, not by 24 hours, which could miss the day when the clocks
  // change. On the first of a month, setDate gets 0 and lands on the last day of the month before.
  yesterday.setDate(yesterday.getDate() - 1)
  if (sameDay(sentAt, Date.now())) return `${text(locale, '今天')} ${formatClockTime(sentAt)}`
  if (sameDay(sentAt, yesterday.getTime())) return text(locale, '昨天')
  return new Intl.DateTimeFormat(locale, { month: 'short', day: 'numeric' }).format(sentAt)
}

/**
 * During a download the text reads like '1.5 MB / 3 MB', with the total taken from the download.
 * In any other state the size from the row is shown.
 */
const progressOf = (size: number, download?: AssetDownload): string =>
  download?.status === 'downloading'
    ? `${sizeOf(download.completedBytes)} / ${sizeOf(download.totalBytes)}`
    : sizeOf(size)

export const GroupFileList = ({
  files,
  locale,
  actions,
  onOpenMenu,
}: ListProps & { files: readonly GroupFileRow[] }) => (
  <ul>
    {files.map(({ key, assetId, name, size, sender, sentAt }) => {
      const shown = formatFileNameForDisplay(name)
      // Downloads are looked up by asset, while the menu uses the row's key. The two must not be
      // mixed up.
      const download = actions.downloads[assetId]
      const isBusy = download?.status === 'downloading'
      return (
        <li key={key}>
          <button
            type="button"
            className="group-media-row"
            aria-busy={isBusy}
            aria-disabled={isBusy}
            {...messageMenuTrigger((anchor) => onOpenMenu(key, anchor), {
              direction: directionOf(locale),
            })}
            onClick={() => {
              // aria-disabled only announces the state and doesn't stop clicks, so the handler has
              // to. In return the row keeps its focus and its menu during the download.
              if (!isBusy) actions.onOpenFile(assetId)
            }}
          >
            <Badge name={shown} locale={locale} />
            <span>
              <bdi title={shown} data-lines="one">
                {shown}
              </bdi>
              <small data-lines="one">
                <bdi>{progressOf(size, download)}</bdi> · <bdi>{dateOf(sentAt, locale)}</bdi> ·{' '}
                <bdi>{sender}</bdi>
              </small>
            </span>
          </button>
        </li>
      )
    })}
  </ul>
)

const Globe = () => (
  <svg viewBox="0 0 24 24" width="22" height="22" aria-hidden fill="none" stroke="currentColor">
    <circle cx="12" cy="12" r="9" />
    <ellipse cx="12" cy="12" rx="4" ry="9" />
    <path d="M3 12h18" />
  </svg>
)

/** As short as it stays clear where it leads. */
const addressOf = (url: string): string =>
  url.replace(/^https?:\/\//i, '').replace(/^([^/]+)\/$/, '$1')

/**
 * With a title, the address is shortened by addressOf: the scheme goes, and a final slash goes
 * only if nothing but the host precedes it. Addresses are always set left to right, also in a
 * right-to-left language.
 */
export const GroupLinkList = ({
  links,
  locale,
  actions,
  onOpenMenu,
}: ListProps & { links: readonly GroupLinkRow[] }) => (
  <ul>
    {links.map(({ key, url, title = '', summary }) => {
      // A missing or blank title becomes an empty string. The row then shows the full address
      // alone and leaves out the summary too.
      const name = title.trim()
      return (
        <li key={key}>
          <button
            type="button"
            className="group-media-row"
            {...messageMenuTrigger((anchor) => onOpenMenu(key, anchor), {
              direction: directionOf(locale),
            })}
            onClick={() => actions.onOpenLink(url)}
          >
            <span className="group-media-badge">
              <Globe />
            </span>
            <span>
              {name && <bdi data-lines="one">{name}</bdi>}
              {name && summary && (
                <small data-lines="one" dir="auto">
                  {summary}
                </small>
              )}
              <small data-lines="one" dir="ltr">
                {name ? addressOf(url) : url}
              </small>
            </span>
          </button>
        </li>
      )
    })}
  </ul>
)
