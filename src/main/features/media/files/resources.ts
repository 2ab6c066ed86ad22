import { randomUUID } from 'node:crypto'
import { FilePlatformError } from '@quorl/platform-desktop/files'
import type { ResourceSlice } from './chat-files.ts'
import type { ChatFileScope, FileGrants } from './grants.ts'

/** What a URL stands for. */
export interface MediaResource {
  readonly scope: ChatFileScope
  readonly mime: string
  /** Names the film in the log. */
  readonly attempt?: string
  /** What it was made of: they go together. */
  readonly source?: object
  /** Nothing where the size shows only with the bytes, which are then given whole. */
  readonly size?: number
  read(start: number, end: number): Promise<Uint8Array>
}

/** One range, as a player asks for it. */
function parseRange(range: string, size: number) {
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(range) ?? []
  if (first === '' && last === '') throw new FilePlatformError('ERR_RANGE')
  const start = first === '' ? Math.max(0, size - Number(last)) : Number(first)
  const end = first === '' || last === '' ? size : Math.min(size, Number(last) + 1)
  if (Number.isSafeInteger(start) && start < end) return { start, end }
  throw new FilePlatformError('ERR_RANGE')
}

export type MediaResources = ReturnType<typeof createMediaResources>

/** The URLs by which pages show media. None ever stands for anything else. */
export function createMediaResources(grants: Pick<FileGrants, 'assertValid'>) {
  const resources = new Map<string, MediaResource>()

  function assertServed(url: string, resource: MediaResource | undefined): MediaResource {
    if (!resource || resources.get(url) !== resource) throw new FilePlatformError('ERR_FILE_GRANT')
    grants.assertValid(resource.scope)
    return resource
  }

  function removeWhere(isOver: (resource: MediaResource) => boolean): void {
    for (const [url, resource] of resources) if (isOver(resource)) resources.delete(url)
  }

  return {
    add(resource: MediaResource): string {
      const url = `quorl-media://asset/${randomUUID()}`
      resources.set(url, resource)
      return url
    },

    get: (url: string): MediaResource | undefined => resources.get(url),
    remove: (url: string): void => void resources.delete(url),
    removeOf: (source: object): void => removeWhere((resource) => resource.source === source),
    removeWindow: (windowId: number): void =>
      removeWhere(({ scope }) => scope.windowId === windowId),
    clear: (): void => resources.clear(),

    allowed(url: string, windowId: number): boolean {
      const resource = resources.get(url)
      if (resource?.scope.windowId !== windowId) return false
      try {
        grants.assertValid(resource.scope)
        return true
      } catch {
        console.warn('[desktop-files] resource_denied', { code: 'ERR_FILE_GRANT' })
        return false
      }
    },

    async slice(url: string, range?: string): Promise<ResourceSlice> {
      const resource = assertServed(url, resources.get(url))
      const { mime, size } = resource
      const partial = range !== undefined && size !== undefined
      const { start, end } = partial ? parseRange(range, size) : { start: 0, end: size ?? 0 }
      const bytes = await resource.read(start, end)
      assertServed(url, resource)
      if (size === undefined) {
        return { bytes, mime, size: bytes.length, start: 0, end: bytes.length, partial }
      }
      return { bytes, mime, size, start, end, partial }
    },
  }
}
