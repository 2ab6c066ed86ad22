import { desktopAttachmentText } from '@quorl/ui-shared/i18n'
import { WORKSPACE_LOCALE } from '../../product-ui/index.ts'

export const attachmentText = desktopAttachmentText(WORKSPACE_LOCALE)

/** Always with one digit, so that the sizes of a list can be compared. */
export function formatSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`
  const kilobytes = bytes / 1024
  return kilobytes < 1024 ? `${kilobytes.toFixed(1)} KB` : `${(kilobytes / 1024).toFixed(1)} MB`
}
