/*
 * Draws the dialog with a group's shared media, files and links, one tab at a time. The control
 * owns the state: its view store holds the chosen tab and the progress of requests, and its data
 * store holds the lists received so far. A click on a tab goes to the control, whose store then
 * redraws both the tab row and the panel. Entries don't hold a menu themselves; they report their
 * key and anchor upwards, so that one menu serves them all and hands the key back to the control
 * to find the message.
 */
import { type ShellAssetName, shellAsset } from '@quorl/ui-shared/assets'
import { EmptyHint } from '@quorl/ui-shared/components'
import { fill, localeTable, type TextKey, text, type UiLocale } from '@quorl/ui-shared/i18n'
import { type ReactNode, useState } from 'react'
import type { GroupMediaSnapshot } from '../../../../bridge/groups/index.ts'
import {
  DesktopDialog,
  DesktopMenu,
  DialogToast,
  type MenuAnchor,
  Picture,
  waitingText,
} from '../../../product-ui/index.ts'
import { useStore } from '../../../state/index.ts'
import type { GroupMedia, GroupMediaActions, MediaTab, OpenEntryMenu } from './group-media.ts'
import { GroupMediaCell } from './group-media-cell.tsx'
import { GroupFileList, GroupLinkList } from './group-media-lists.tsx'
import './group-media-dialog.css'

interface TabLook {
  readonly label: TextKey
  readonly empty: TextKey
  readonly picture: ShellAssetName
}

/**
 * The tabs are drawn in the order of these keys. The Record type makes the compiler ask for an
 * entry here as soon as MediaTab gains a name.
 */
const TABS: Readonly<Record<MediaTab, TabLook>> = {
  media: { label: '媒体', empty: '暂无媒体', picture: 'groupMediaEmpty' },
  files: { label: '文件', empty: '暂无文件', picture: 'groupFilesEmpty' },
  links: { label: '链接', empty: '暂无链接', picture: 'groupLinksEmpty' },
}

export const groupMediaLocateText = localeTable('groupMediaLocateText')

interface GroupMediaDialogProps {
  control: GroupMedia
  actions: GroupMediaActions
  locale: UiLocale
  onClose: () => void
}

/** The pictures, files and links of a group. */
export function GroupMediaDialog({ control, actions, locale, onClose }: GroupMediaDialogProps) {
  const { tab } = useStore(control.view)
  // Undefined means that no menu is open. Only the entry's key is kept, not the entry, so the menu
  // doesn't depend on a list that may be replaced meanwhile.
  const [menu, setMenu] = useState<{ readonly key: string; readonly anchor: MenuAnchor }>()
  const locate = groupMediaLocateText[locale].locate
  return (
    <DesktopDialog
      title={text(locale, '媒体文件')}
      closeLabel={text(locale, '关闭')}
      locale={locale}
      className="group-media"
      testId="group-media"
      initialFocus="header button"
      returnFocus="[data-group-info-row=media]"
      onClose={onClose}
    >
      <div role="tablist" className="group-media-tabs">
        {(Object.keys(TABS) as MediaTab[]).map((name) => (
          <button
            key={name}
            type="button"
            role="tab"
            aria-selected={name === tab}
            onClick={() => control.select(name)}
          >
            {text(locale, TABS[name].label)}
          </button>
        ))}
      </div>
      <div key={tab} role="tabpanel" className="group-media-panel" data-tab={tab}>
        <Panel
          control={control}
          actions={actions}
          locale={locale}
          onOpenMenu={(key, anchor) => setMenu({ key, anchor })}
        />
      </div>
      {menu && (
        <DesktopMenu
          label={locate}
          items={[{ id: 'locate', label: locate }]}
          anchor={menu.anchor}
          locale={locale}
          onAction={() => void control.locate(menu.key)}
          onClose={() => setMenu(undefined)}
        />
      )}
      <DialogToast toasts={control.toasts} locale={locale} />
    </DesktopDialog>
  )
}

interface PanelProps extends Omit<GroupMediaDialogProps, 'onClose'> {
  onOpenMenu: OpenEntryMenu
}

/**
 * A snapshot that hasn't come yet counts as loading. A ready list is split by length, so 'content'
 * promises at least one entry and the panel needs no further test for an empty list.
 */
function statusOf(data: GroupMediaSnapshot | undefined, tab: MediaTab) {
  const list = data?.[tab]
  if (list?.status === 'ready') return list.value.length > 0 ? 'content' : 'empty'
  return list?.status ?? 'loading'
}

function Panel({ control, actions, locale, onOpenMenu }: PanelProps): ReactNode {
  const { tab, progress } = useStore(control.view)
  const { data, error } = useStore(control.data)
  // The order decides what wins: an error of the whole connection, then the tab's last request,
  // then its list. While files are being refreshed, for instance, progress.files is 'loading' and
  // hides the rows already in data; once it is set back to undefined, statusOf speaks again.
  const status = error ? 'failed' : (progress[tab] ?? statusOf(data, tab))

  if (status === 'loading') {
    return (
      <div role="status" className="group-media-state">
        <EmptyHint>{waitingText(text(locale, '加载中…'))}</EmptyHint>
      </div>
    )
  }
  // One translated sentence serves for two elements: the part before ' · ' becomes the message,
  // and the button has its own text. A translation without that separator would be shown whole.
  if (status === 'failed') {
    return (
      <div role="status" className="group-media-state">
        <p>{text(locale, '加载失败 · 重试').split(' · ')[0]}</p>
        <button type="button" onClick={() => void control.retry()}>
          {text(locale, '重试')}
        </button>
      </div>
    )
  }
  // Without data the status is already 'loading' or 'failed', so the first test is there to narrow
  // the type for the lines below.
  if (!data || status === 'empty') {
    const { picture, empty } = TABS[tab]
    return (
      <div className="group-media-state">
        <Picture {...shellAsset(picture)} />
        <p>{text(locale, empty)}</p>
      </div>
    )
  }
  const { media, files, links } = data
  const shared = { locale, actions, onOpenMenu }
  // 'content' already implies a ready list; the check gives the compiler access to value. Should
  // it fail, React draws nothing for false.
  if (tab === 'files')
    return files.status === 'ready' && <GroupFileList files={files.value} {...shared} />
  if (tab === 'links')
    return links.status === 'ready' && <GroupLinkList links={links.value} {...shared} />
  if (media.status !== 'ready') return null
  // Joined across the months, so that the preview can step from the last item of one month to the
  // first of the next. These are the same objects as in the grid, which matters because the
  // gallery finds its start by identity.
  const all = media.value.flatMap(({ items }) => items)
  // A month such as '2024-03' is cut into '2024' and '03', and Number turns the latter into 3. The
  // key of a cell contains the thumbnail's address, so a new address mounts a fresh cell without
  // the state of the old one.
  return media.value.map(({ month, items }) => (
    <section key={month}>
      <h3>
        {fill(text(locale, '{y} 年 {mon} 月'), {
          y: month.slice(0, 4),
          mon: Number(month.slice(5)),
        })}
      </h3>
      <div className="group-media-grid">
        {items.map((item) => (
          <GroupMediaCell
            key={`${item.key} ${item.thumbnailUrl}`}
            item={item}
            locale={locale}
            onOpen={() => actions.onPreview(all, item)}
            onRetry={() => control.retryThumbnail(item.key)}
            onOpenMenu={(anchor) => onOpenMenu(item.key, anchor)}
          />
        ))}
      </div>
    </section>
  ))
}
