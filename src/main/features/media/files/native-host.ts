import { join } from 'node:path'
import { clipboardFiles, FilePlatformError } from '@quorl/platform-desktop/files'
import { CodeError } from '@quorl/platform-desktop/lib'
import { mediaUrl, type Page, paths, type Shell } from '../../../../shell/index.ts'
import { desktopTrace } from '../../../desktop/log/index.ts'
import { type ImageProbe, photoPreview } from '../../../desktop/pictures/index.ts'
import { type FilmFindings, probeFilm } from './probe-film.ts'

export type PasteResult =
  | { readonly kind: 'files'; readonly paths: readonly string[] }
  | { readonly kind: 'image'; readonly bytes: Uint8Array }
  | { readonly kind: 'text'; readonly text: string }
  | { readonly kind: 'empty' | 'unsupported' }

export interface VideoProbe {
  readonly width: number
  readonly height: number
  readonly durationMs: number
  /** A PNG, in "thumbnail" mode only. */
  readonly thumbnail?: Uint8Array
}

/** What the desktop does with files. It keeps nothing. */
export interface NativeFileHost {
  /** Null when cancelled. */
  pick(windowId: number, mode: 'media' | 'file'): Promise<readonly string[] | null>
  save(windowId: number, name: string): Promise<string | null>
  paste(): Promise<PasteResult>
  image(bytes: Uint8Array): Promise<ImageProbe>
  /** Plays the URL as the window would, which must be allowed to load it. */
  video(
    windowId: number,
    url: string,
    mode: 'thumbnail' | 'preview',
    attempt?: string,
  ): Promise<VideoProbe>
  open(path: string): Promise<void>
  reveal(path: string): Promise<void>
  copy(text: string): Promise<void>
  openLink(url: string): Promise<void>
}

const MIB = 1024 * 1024
const CLIPBOARD = { files: 2 * MIB, image: 100 * MIB, text: 4 * MIB }
const MEDIA = [
  { name: 'Images / Videos', extensions: ['jpg', 'jpeg', 'png', 'webp', 'mp4', 'mov', 'm4v'] },
]
const PICTURES = ['image/png', 'image/jpeg', 'image/webp']
const THUMBNAIL_WIDTH = 320
const FIRST_FRAME_MS = 15_000

/** Some browsers copy an address as a list that names no file, and beside it as what it is. */
const isLink = (copied: PasteResult, formats: readonly string[]): boolean =>
  copied.kind === 'files' &&
  copied.paths.length === 0 &&
  !formats.includes('x-special/gnome-copied-files')

/** `openPage` gives that of the window that is open. */
export function createNativeFileHost(
  { clipboard, dialogs, system }: Pick<Shell, 'clipboard' | 'dialogs' | 'system'>,
  openPage: () => Pick<Page, 'destroyed' | 'id' | 'runHidden'> | undefined,
): NativeFileHost {
  function windowFor(id: number) {
    const page = openPage()
    if (page && !page.destroyed && page.id === id) return page
    throw new CodeError('ERR_FILE_GRANT')
  }

  async function readCopied(
    format: string,
    maxBytes: number,
    code: 'ERR_ARGUMENT' | 'ERR_FILE_TOO_LARGE',
  ): Promise<Uint8Array> {
    try {
      return await clipboard.read(format, maxBytes)
    } catch {
      throw new FilePlatformError(code)
    }
  }

  async function copiedFiles(formats: readonly string[]): Promise<PasteResult | undefined> {
    try {
      const read = (format: string) => clipboard.read(format, CLIPBOARD.files)
      const paths = await clipboardFiles(formats, read)
      return paths ? { kind: 'files', paths } : undefined
    } catch {
      return { kind: 'unsupported' }
    }
  }

  return {
    async pick(id, mode) {
      windowFor(id)
      const filters = mode === 'media' ? MEDIA : undefined
      const paths = await dialogs.open({ multiple: true, filters })
      const count = paths?.length ?? 0
      console.info('[desktop-files] picker_result', { cancelled: paths === undefined, count })
      return paths ?? null
    },

    async save(id, name) {
      windowFor(id)
      return (await dialogs.save({ path: join(paths().downloads, name) })) ?? null
    },

    async paste() {
      const formats = await clipboard.formats()
      const files = await copiedFiles(formats)
      if (files && !isLink(files, formats)) return files
      const picture = formats.find((format) => PICTURES.includes(format))
      if (picture) {
        const bytes = await readCopied(picture, CLIPBOARD.image, 'ERR_FILE_TOO_LARGE')
        return { kind: 'image', bytes }
      }
      if (!formats.includes('text/plain')) {
        return files ?? { kind: formats.length > 0 ? 'unsupported' : 'empty' }
      }
      const bytes = await readCopied('text/plain', CLIPBOARD.text, 'ERR_ARGUMENT')
      const text = new TextDecoder().decode(bytes)
      return text ? { kind: 'text', text } : { kind: 'empty' }
    },

    image: photoPreview,

    async video(id, url, mode, attempt) {
      const start = performance.now()
      const trace = (name: string, fields: object = {}) => {
        if (attempt) desktopTrace(`video.${name}`, { attempt, ...fields })
      }
      const ms = () => Math.round(performance.now() - start)
      const width = mode === 'thumbnail' ? THUMBNAIL_WIDTH : 0

      trace('probe-start')
      let found: FilmFindings
      try {
        found = await windowFor(id).runHidden(probeFilm, mediaUrl(url), width, FIRST_FRAME_MS)
      } catch (error) {
        trace('probe-failed', { stage: 'isolated-world', ms: ms() })
        throw error
      }
      if (found.failed) {
        const { failed, ...facts } = found
        trace('probe-failed', { ...facts, ms: ms() })
        throw new FilePlatformError('ERR_PREVIEW_FAILED')
      }
      const { failed, firstFrameMs, png, ...probe } = found
      trace('probe-ready', { firstFrameMs, ms: ms() })
      return { ...probe, ...(png && { thumbnail: Buffer.from(png, 'base64') }) }
    },

    async open(path) {
      try {
        await system.openPath(path)
      } catch {
        throw new FilePlatformError('ERR_FILE_UNAVAILABLE')
      }
    },
    reveal: system.reveal,
    copy: clipboard.writeText,
    openLink: system.openUrl,
  }
}
