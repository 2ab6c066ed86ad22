import { constants } from 'node:fs'
import { open } from 'node:fs/promises'
import { hasCode } from '@quorl/app-core/lib'
import type { Dialogs, FileFilter, Page } from '../../../shell/index.ts'
import { avatarPreviewPng, squareAvatarPng } from '../../desktop/pictures/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { AvatarPickers } from './avatar-host.ts'

export interface ImagePickerPorts {
  readonly dialogs: Pick<Dialogs, 'open'>
  /** That of the window that is open. */
  openPage(): Pick<Page, 'destroyed' | 'id'> | undefined
}

const MOST_BYTES = 25 * 1024 * 1024
const IMAGES = [{ name: 'Images', extensions: ['png', 'jpg', 'jpeg', 'webp'] }]

const unreadable = () => new DesktopSessionError('ERR_AVATAR_IMAGE')

/** The whole file, if it stays as it is meanwhile. */
async function readImage(path: string): Promise<Uint8Array> {
  // A pipe that nobody feeds would hold it up for good.
  const file = await open(path, constants.O_RDONLY | constants.O_NONBLOCK)
  try {
    const before = await file.stat({ bigint: true })
    if (!before.isFile() || before.size === 0n) throw unreadable()
    if (before.size > MOST_BYTES) throw new DesktopSessionError('ERR_FILE_SIZE')
    const bytes = new Uint8Array(Number(before.size))
    for (let at = 0; at < bytes.length; ) {
      const { bytesRead } = await file.read(bytes, at, bytes.length - at, at)
      if (bytesRead === 0) throw unreadable()
      at += bytesRead
    }
    const after = await file.stat({ bigint: true })
    if (after.size !== before.size || after.mtimeNs !== before.mtimeNs) throw unreadable()
    return bytes
  } finally {
    await file.close()
  }
}

/** Let the user choose a picture from the disk, in the window that asks. */
export function createImagePickers({ dialogs, openPage }: ImagePickerPorts): AvatarPickers {
  async function pickImage(windowId: number, filters?: readonly FileFilter[]) {
    const page = openPage()
    if (!page || page.destroyed || page.id !== windowId) {
      throw new DesktopSessionError('ERR_STALE_SESSION')
    }
    const [path] = (await dialogs.open({ filters })) ?? []
    return path === undefined ? null : readImage(path)
  }

  return {
    async pickSquare(windowId) {
      const bytes = await pickImage(windowId, IMAGES)
      const square = bytes && (await squareAvatarPng(bytes))
      if (square && square.length > MOST_BYTES) throw new DesktopSessionError('ERR_FILE_SIZE')
      return square
    },

    async pickOriginal(windowId) {
      try {
        const bytes = await pickImage(windowId)
        return bytes && { bytes, preview: await avatarPreviewPng(bytes) }
      } catch (error) {
        if (hasCode(error, 'ERR_STALE_SESSION')) throw error
        if (hasCode(error, 'ERR_FILE_SIZE')) throw new DesktopSessionError('ERR_AVATAR_TOO_LARGE')
        console.warn('[desktop-profile] avatar_pick_failed', { code: 'ERR_AVATAR_IMAGE' })
        throw unreadable()
      }
    },
  }
}
