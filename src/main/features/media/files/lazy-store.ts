import { createFileStore, type FileStore, fileError } from '@quorl/platform-desktop/files'

/**
 * The store of private copies. Nothing at the start waits for it, and where it can't be opened then,
 * the next one who needs it tries again: the disk may have been full.
 */
export function createLazyStore(directory: string, maxBytes: number): FileStore {
  let opening: Promise<FileStore> | undefined

  function open(): Promise<FileStore> {
    opening ??= createFileStore(directory, maxBytes).catch((error) => {
      opening = undefined
      throw error
    })
    return opening
  }
  open().catch((error) => console.warn('[desktop-files] store_failed', { code: fileError(error) }))

  return {
    read: async (...args) => (await open()).read(...args),
    capture: async (...args) => (await open()).capture(...args),
    captureBytes: async (...args) => (await open()).captureBytes(...args),
    validateOriginal: async (...args) => (await open()).validateOriginal(...args),
    save: async (...args) => (await open()).save(...args),
    release: async (...args) => (await open()).release(...args),
    close: async () => (await opening)?.close(),
  }
}
