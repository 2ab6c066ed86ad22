/*
 * Turns the error code of a failed attachment into a sentence for the user, with a general one for
 * codes that have no entry.
 */
import type { ErrorCode } from '../../bridge/index.ts'

/**
 * Shared by three codes, since the user's way out is the same: choosing the file again.
 */
const UNAVAILABLE = '文件已更改或无法读取，请重新选择。'

const ERRORS: Readonly<Record<string, string>> = {
  ERR_IMAGE_TOO_LARGE: '图片超过 25 MiB，可改用「文件」发送。',
  ERR_FILE_TOO_LARGE: '文件超过 100 MiB，无法发送。',
  ERR_MEDIA_UNSUPPORTED: '此设备无法读取该媒体格式，可改用「文件」发送。',
  ERR_PREVIEW_FAILED: '无法读取媒体预览，可改用「文件」发送。',
  ERR_DISK_FULL: '磁盘空间不足，无法保存待发送附件。',
  ERR_FILE_UNAVAILABLE: UNAVAILABLE,
  ERR_FILE_GRANT: UNAVAILABLE,
  ERR_MEDIA_SOURCE_CHANGED: UNAVAILABLE,
}

/** What went wrong with files that the user wanted to send. */
export const attachmentErrorMessage = (code: ErrorCode | ''): string =>
  ERRORS[code] ?? '附件操作失败，请重试。'
