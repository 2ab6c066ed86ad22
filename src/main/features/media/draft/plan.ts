/*
 * Splits the chosen files into the messages they become, keeping their order, and puts the trimmed
 * caption on the first one.
 */
import type { AttachmentPlanGroup, ChatFileAsset } from '../../../../bridge/chat/index.ts'

const ALBUM_MAX = 9

type Planned = Pick<ChatFileAsset, 'id' | 'sendAs'>

/** Pictures that follow each other go together. All else is a message of its own. */
export function planAttachments(
  items: readonly Planned[],
  caption: string,
): readonly AttachmentPlanGroup[] {
  const groups: AttachmentPlanGroup[] = []
  for (const { id, sendAs } of items) {
    const last = groups.at(-1)
    const isAlbum = last?.kind === 'album' || last?.kind === 'image'
    // Looks at the last group alone: eleven images in a row give groups of nine and two, while
    // image, video, image gives three groups.
    if (isAlbum && sendAs === 'image' && last.attachmentIds.length < ALBUM_MAX) {
      const attachmentIds = [...last.attachmentIds, id]
      groups[groups.length - 1] = { id: last.id, kind: 'album', attachmentIds }
    } else groups.push({ id, kind: sendAs, attachmentIds: [id] })
  }
  const words = caption.trim()
  return words
    ? groups.map((group, at) => (at === 0 ? { ...group, caption: words } : group))
    : groups
}
