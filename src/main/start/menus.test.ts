import { expect, it, vi } from 'vitest'
import { createMenus } from './menus.ts'

it.each([
  ['linux', '应用', ['打开 Quorl', '导出日志…', 'separator', '退出'], undefined],
  ['win32', '应用', ['打开 Quorl', '导出日志…', 'separator', '退出'], undefined],
  [
    'darwin',
    'Quorl',
    [
      ...['about', 'separator', '导出日志…', 'separator', 'services', 'separator'],
      ...['hide', 'hideOthers', 'showAll', 'separator', 'quit'],
    ],
    ['file', 'edit', 'view', 'window'],
  ],
] as const)('has the menu that users of %s look for', (platform, label, entries, standard) => {
  const exportLog = vi.fn(async () => {})
  const { application } = createMenus(platform, { activate() {}, exportLog, quit() {} })
  const items = application.items.map((item) => (typeof item === 'string' ? item : item.label))
  expect({ ...application, items }).toEqual({ label, items: entries, standard })

  const [exportItem] = application.items.filter(
    (item) => typeof item === 'object' && item.label === '导出日志…',
  )
  if (typeof exportItem === 'object') exportItem.click()
  expect(exportLog).toHaveBeenCalledOnce()
})
