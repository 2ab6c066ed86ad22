import type { ApplicationMenu, MenuItem, SystemName } from '../../shell/index.ts'
import { APPLICATION } from './application.ts'

interface MenuActions {
  activate(): void
  exportLog(): Promise<void>
  quit(): void
}

/** The menu of the icon in the tray, and the program's own. */
export function createMenus(platform: SystemName, { activate, exportLog, quit }: MenuActions) {
  const exportItem: MenuItem = { label: '导出日志…', click: () => void exportLog() }
  const tray: MenuItem[] = [
    { label: '打开 Quorl', click: activate },
    exportItem,
    'separator',
    { label: '退出', click: quit },
  ]
  const onMac: ApplicationMenu = {
    label: APPLICATION.productName,
    items: [
      'about',
      'separator',
      exportItem,
      'separator',
      'services',
      'separator',
      'hide',
      'hideOthers',
      'showAll',
      'separator',
      'quit',
    ],
    standard: ['file', 'edit', 'view', 'window'],
  }
  return { tray, application: platform === 'darwin' ? onMac : { label: '应用', items: tray } }
}
