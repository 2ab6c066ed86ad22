/*
 * Gathers the viewer's words and number formats for one locale into a single object.
 * `ViewerLabels` is inferred from that object, so a label added here reaches the type by itself.
 */
import { desktopFileText, desktopViewerText, text, type UiLocale } from '@quorl/ui-shared/i18n'

export type ViewerLabels = ReturnType<typeof viewerText>

/** What the viewer says. */
export function viewerText(locale: UiLocale) {
  const { saveAs, cancelDownload } = desktopFileText(locale)
  const percent = new Intl.NumberFormat(locale, { style: 'percent' })
  return {
    ...desktopViewerText(locale),
    saveAs,
    cancelDownload,
    previous: text(locale, '上一个'),
    next: text(locale, '下一个'),
    image: text(locale, '图片'),
    file: text(locale, '文件'),
    preview: text(locale, '预览'),
    loading: text(locale, '加载中…'),
    failed: text(locale, '预览失败'),
    close: text(locale, '关闭'),
    retry: text(locale, '重试'),
    download: text(locale, '下载'),
    downloading: text(locale, '下载中'),
    play: text(locale, '播放'),
    pause: text(locale, '暂停'),
    progress: text(locale, '视频播放进度'),
    // Takes a fraction, not a percentage: 0.5 reads as 50% in English, and by default no decimals
    // are kept.
    percent: (fraction: number) => percent.format(fraction),
    imageCount: (current: number, total: number) => `${current} / ${total}`,
  }
}
