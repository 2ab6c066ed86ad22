import { fill } from './catalogs.ts'
import { type LocaleTextTable, localeTable } from './locale-table.ts'
import type { UiLocale } from './locales.ts'

export const DESKTOP_CHAT_TEXT = localeTable({
  'zh-Hans': {
    save: '保存',
    info: '聊天信息',
    groupInfo: '群信息',
    emoji: '表情',
    commonEmoji: '常用',
    attachment: '附件',
    resend: '重新发送',
    sendHint: 'Enter 发送 · Shift + Enter 换行',
    sending: '发送中',
    sent: '已发送',
    delivered: '已送达',
    read: '已读',
  },
  en: {
    save: 'Save',
    info: 'Chat info',
    groupInfo: 'Group info',
    emoji: 'Emoji',
    commonEmoji: 'Frequently used',
    attachment: 'Attachments',
    resend: 'Resend',
    sendHint: 'Enter to send · Shift + Enter for a new line',
    sending: 'Sending',
    sent: 'Sent',
    delivered: 'Delivered',
    read: 'Read',
  },
})

const ATTACHMENT = localeTable({
  'zh-Hans': {
    attachment: '附件',
    media: '图片或视频',
    dropTitle: '拖到这里发送',
    dropDescription: '支持图片、视频和文件',
    title: '发送给 {name}',
    optionalCaption: '添加说明（选填）',
    clipboardImage: '剪贴板图片',
    sendAsImage: '将作为图片发送',
  },
  en: {
    attachment: 'Attachment',
    media: 'Image or video',
    dropTitle: 'Drop here to send',
    dropDescription: 'Images, videos, and files',
    title: 'Send to {name}',
    optionalCaption: 'Add a caption (optional)',
    clipboardImage: 'Clipboard image',
    sendAsImage: 'Will be sent as an image',
  },
})

export const desktopAttachmentText = (locale: UiLocale) => ({
  ...ATTACHMENT[locale],
  title: (name: string) => fill(ATTACHMENT[locale].title, { name }),
})

const VIEWER = localeTable({
  'zh-Hans': {
    failedMessage: '暂时无法预览此文件，请重试。',
    unsupported: '无法预览',
    unsupportedMessage: '此格式暂不支持预览。',
    openExternal: '用系统程序打开',
  },
  en: {
    failedMessage: 'This file could not be previewed. Please try again.',
    unsupported: 'Cannot preview',
    unsupportedMessage: 'This format is not supported for preview.',
    openExternal: 'Open with system app',
  },
})

export const desktopViewerText = (locale: UiLocale) => VIEWER[locale]

const FILE = localeTable({
  'zh-Hans': {
    downloadFailed: '下载失败',
    retryDownload: '重新下载',
    cancelDownload: '取消下载',
    uploading: '上传中',
    revealFile: '在文件夹中显示',
    saveAs: '另存为',
  },
  en: {
    downloadFailed: 'Download failed',
    retryDownload: 'Download again',
    cancelDownload: 'Cancel download',
    uploading: 'Uploading',
    revealFile: 'Show in folder',
    saveAs: 'Save as',
  },
})

export const desktopFileText = (locale: UiLocale) => FILE[locale]

export const DESKTOP_FORWARD_TEXT = localeTable({
  'zh-Hans': {
    recent: '最近聊天',
    result: '转发结果',
    failed: '转发失败',
    retry: '重试失败项',
    success: '已转发',
    summary: '{sent} 个聊天已转发，{failed} 个聊天转发失败',
  },
  en: {
    recent: 'Recent chats',
    result: 'Forwarding result',
    failed: 'Forward failed',
    retry: 'Retry failed items',
    success: 'Forwarded',
    summary: 'Chats forwarded: {sent}, failed: {failed}',
  },
})

const decimal = (locale: UiLocale, value: number) => new Intl.NumberFormat(locale).format(value)

export const formatDesktopForwardSummary = (
  locale: UiLocale,
  succeeded: number,
  failed: number,
): string =>
  fill(DESKTOP_FORWARD_TEXT[locale].summary, {
    sent: decimal(locale, succeeded),
    failed: decimal(locale, failed),
  })

type PluralTexts = { readonly other: string } & { readonly [C in Intl.LDMLPluralRule]?: string }

const DELETE_MESSAGES: LocaleTextTable<PluralTexts> = localeTable<PluralTexts>({
  'zh-Hans': { other: '删除 {count} 条消息？' },
  en: { one: 'Delete {count} message?', other: 'Delete {count} messages?' },
})

export function formatDesktopDeleteMessages(locale: UiLocale, count: number): string {
  const texts = DELETE_MESSAGES[locale]
  const category = new Intl.PluralRules(locale).select(count)
  return fill(texts[category] ?? texts.other, { count: decimal(locale, count) })
}
