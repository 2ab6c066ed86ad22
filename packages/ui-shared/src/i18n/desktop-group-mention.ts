import { localeTable } from './locale-table.ts'

/** States of the list of members to mention. */
export const DESKTOP_GROUP_MENTION_TEXT = localeTable({
  'zh-Hans': { loading: '正在加载成员…', failed: '成员加载失败', empty: '未找到匹配成员' },
  en: {
    loading: 'Loading members…',
    failed: 'Couldn’t load members',
    empty: 'No matching members',
  },
})
