import { localeTable } from './locale-table.ts'

export type ShellLabels = (typeof DESKTOP_SHELL_TEXT)['en']

/** The window's frame. */
export const DESKTOP_SHELL_TEXT = localeTable({
  'zh-Hans': {
    minimizeWindow: '最小化窗口',
    maximizeWindow: '最大化窗口',
    restoreWindow: '还原窗口',
    closeWindow: '关闭窗口',
    enterFullScreen: '进入全屏',
    exitFullScreen: '退出全屏',
    navigation: '主导航',
    accounts: '账号',
  },
  en: {
    minimizeWindow: 'Minimize window',
    maximizeWindow: 'Maximize window',
    restoreWindow: 'Restore window',
    closeWindow: 'Close window',
    enterFullScreen: 'Enter full screen',
    exitFullScreen: 'Exit full screen',
    navigation: 'Main navigation',
    accounts: 'Accounts',
  },
})
