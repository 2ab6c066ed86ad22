import { fill, localeTable, type TextKey, text, type UiLocale } from '@quorl/ui-shared/i18n'

const OWN = localeTable('DESKTOP_GROUP_CREATE_TEXT')

export type GroupCreateText = ReturnType<typeof groupCreateText>

/** The texts with which people and a picture are chosen for a group, and with which one is made. */
export function groupCreateText(locale: UiLocale) {
  const t = (key: TextKey) => text(locale, key)
  const { format } = new Intl.NumberFormat(locale, { useGrouping: false })
  /** The kinds of pictures are called as the program's texts name them. */
  const avatarCategory = (name: string) => t(name as TextKey)

  return {
    title: t('选择成员'),
    search: t('搜索 DID/用户名'),
    contacts: t('联系人'),
    close: t('关闭'),
    cancel: t('取消'),
    next: t('下一步'),
    loading: t('加载中…'),
    failed: t('加载失败 · 重试'),
    operationFailed: t('操作失败'),
    empty: t('还没有联系人'),
    noResults: (query: string) => fill(t('未找到匹配「{k}」的联系人'), { k: query }),
    count: (selected: number, limit: number) => `${format(selected)}/${format(limit)}`,

    groupTitle: t('新建群组'),
    privacyTitle: t('新建隐私群'),
    name: t('群名称'),
    namePlaceholder: t('输入群名称'),
    create: t('创建'),
    back: locale === 'zh-Hans' || locale === 'zh-Hant' ? '上一步' : t('返回'),
    members: (total: number) => fill(t('将创建群聊，含你共 {n} 名成员'), { n: format(total) }),

    changeAvatar: t('点击设置群头像'),
    chooseAvatar: t('选择头像'),
    applyAvatar: t('设为头像'),
    avatarCategory,
    /** The position counts from 1. */
    avatarOption: (category: string, position: number) =>
      `${avatarCategory(category)} ${format(position)}`,
    ...OWN[locale],

    creating: t('正在创建群聊...'),
    createFailed: t('群聊创建失败'),
    retry: t('重试'),
    leave: t('返回'),
  }
}
