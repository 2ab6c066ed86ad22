import { expect, it } from 'vitest'
import { createLogExport } from './export-log.ts'

it('asks once however often it is clicked, and tells of a failure but not of a cancel', async () => {
  const choices = ['/logs/inside.jsonl', undefined]
  const told: string[] = []
  const exportLog = createLogExport(
    {
      save: async () => choices.shift(),
      error: async (message, detail) => void told.push(`${message}: ${detail}`),
    },
    { exportTo: () => Promise.reject(new Error('请选择日志目录以外的位置')) },
  )

  await Promise.all([exportLog(), exportLog()])
  expect(choices).toHaveLength(1)
  await exportLog()

  expect([choices, told]).toEqual([[], ['日志导出失败: 请选择日志目录以外的位置']])
})
