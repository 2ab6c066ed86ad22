import { join } from 'node:path'
import { type Dialogs, paths } from '../../shell/index.ts'
import type { DesktopAppLog } from '../desktop/log/index.ts'

/** Asks where to, and says what went wrong. One dialog at a time, however often it is asked for. */
export function createLogExport(
  dialogs: Pick<Dialogs, 'error' | 'save'>,
  log: Pick<DesktopAppLog, 'exportTo'>,
) {
  let isExporting = false

  async function exportLog(): Promise<void> {
    const path = await dialogs.save({
      title: '导出日志',
      path: join(paths().downloads, `quorl-logs-${Date.now()}.jsonl`),
      filters: [{ name: 'JSON Lines', extensions: ['jsonl'] }],
    })
    if (path !== undefined) await log.exportTo(path)
  }

  return async (): Promise<void> => {
    if (isExporting) return
    isExporting = true
    try {
      await exportLog()
    } catch (error) {
      const detail = error instanceof Error ? error.message : '无法保存文件'
      await dialogs.error('日志导出失败', detail)
    } finally {
      isExporting = false
    }
  }
}
