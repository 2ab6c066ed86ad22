/*
 * Gathers the wording of the member, join request and mute screens for one locale. Fixed phrases
 * are looked up by their Chinese key through `t`, some come from three locale tables, and texts
 * that carry a name, a number or a time are handed out as functions. The dialogs memoize the
 * result per locale and pass it down as `labels`, whose type follows from the returned object.
 */
import { fill, localeTable, type TextKey, text, type UiLocale } from '@quorl/ui-shared/i18n'

const MEMBERS = localeTable('DESKTOP_GROUP_MEMBERS_TEXT')
const REQUESTS = localeTable('DESKTOP_GROUP_REQUESTS_TEXT')
const JOIN = localeTable('DESKTOP_GROUP_JOIN_TEXT')

export type MembersText = ReturnType<typeof membersText>

/** The texts about who is in a group, and who may write there. */
export function membersText(locale: UiLocale) {
  const t = (key: TextKey) => text(locale, key)
  const { search, removeTitle, removeBody, removeConfirm } = MEMBERS[locale]
  // Without grouping, a total of 1200 reads "1200" in English and not "1,200", while the locale
  // still decides the digits.
  const { format } = new Intl.NumberFormat(locale, { useGrouping: false })

  return {
    close: t('关闭'),
    cancel: t('取消'),
    back: t('返回'),
    loading: t('加载中…'),
    loadFailed: t('加载失败 · 重试'),
    operationFailed: t('操作失败'),
    empty: t('没有找到相关结果'),
    count: (total: number, limit: number) => `${format(total)}/${format(limit)}`,

    title: t('群成员'),
    search,
    /** Follows a name. Wide brackets bring their own space. */
    self: t('（我）').replace(/^\(/, ' ('),
    owner: t('群主'),
    remove: t('移出群聊'),
    removeTitle,
    removeBody: (name: string) => fill(removeBody, { name }),
    removeConfirm,
    addTitle: t('添加成员'),
    add: t('添加'),
    full: JOIN[locale].fullTitle,

    requests: t('加入请求'),
    noRequests: t('没有入群请求'),
    approve: (name: string) => fill(t('通过 {name} 的入群申请'), { name }),
    reject: (name: string) => fill(t('拒绝 {name} 的入群申请'), { name }),
    approveAll: REQUESTS[locale].approveAll,
    rejectAll: REQUESTS[locale].rejectAll,
    fullForRequest: REQUESTS[locale].full,

    moderation: t('群禁言'),
    muteAll: t('全员禁言'),
    muteAllHint: t('开启后仅群主可发言'),
    muteAllTitle: t('开启禁言'),
    muteAllBody: t('开启后群内所有成员都无法发送消息'),
    confirm: t('确定'),
    muted: t('被禁言成员'),
    mutedForever: t('永久禁言'),
    mutedUntil: (until: string) => fill(t('禁言至 {until}'), { until }),
    unmute: t('解除'),
    addMuted: t('添加禁言成员'),
    nobodyMuted: t('暂无被禁言成员'),
    pickMember: t('选择成员'),
    next: t('继续'),
    searchMembers: t('搜索'),
    // The property name has to match the placeholder in the key, which is `{memberName}` here and
    // not `{name}` as above.
    muteDuration: (memberName: string) => fill(t('禁言时长 · {memberName}'), { memberName }),
    durations: {
      '15m': t('15 分钟'),
      '1h': t('1 小时'),
      '12h': t('12 小时'),
      '1d': t('1 天'),
      '7d': t('7 天'),
      permanent: t('永久'),
    },
  }
}
