import { fileURLToPath } from 'node:url'

type Payload = Uint8Array
type ReadPaths = (payload: Payload) => string[]

const textOf = (payload: Payload, encoding: 'utf-8' | 'utf-16le' = 'utf-8'): string =>
  new TextDecoder(encoding).decode(payload)

const wideNames: ReadPaths = (payload) => textOf(payload, 'utf-16le').split('\0').filter(Boolean)

/** Windows' DROPFILES: the offset of the names first, and behind it whether they are wide. */
const droppedFiles: ReadPaths = (payload) => {
  if (payload.length < 20) return []
  const header = new DataView(payload.buffer, payload.byteOffset)
  const [offset, isWide] = [header.getUint32(0, true), header.getUint32(16, true)]
  if (offset < 20 || offset >= payload.length || isWide !== 1) return []
  return wideNames(payload.subarray(offset))
}

const ENTITIES = { lt: '<', gt: '>', quot: '"', apos: "'" }

const unescapeXml = (text: string): string =>
  Object.entries(ENTITIES)
    .reduce((out, [name, character]) => out.replaceAll(`&${name};`, character), text)
    .replaceAll('&amp;', '&')

const propertyList: ReadPaths = (payload) => {
  const text = textOf(payload)
  if (!text.includes('<array>')) return []
  return Array.from(text.matchAll(/<string>(.*?)<\/string>/gs), ([, path]) => unescapeXml(path))
}

function localPath(line: string): string | undefined {
  const url = new URL(line)
  if (url.protocol === 'file:' && url.host === '') return fileURLToPath(url)
}

/** Only local files: one line of another kind, and the whole list is something else. */
const urlList: ReadPaths = (payload) => {
  const lines = textOf(payload)
    .split(/[\r\n\0]+/)
    .filter((line) => line && !line.startsWith('#') && line !== 'copy' && line !== 'cut')
  try {
    const paths = lines.map(localPath)
    return paths.every((path) => path !== undefined) ? paths : []
  } catch {
    console.warn('[desktop-files] clipboard_file_invalid', { code: 'ERR_ARGUMENT' })
    return []
  }
}

/** In the order of preference. */
const FORMATS: readonly (readonly [format: string, read: ReadPaths])[] = [
  ['CF_HDROP', droppedFiles],
  ['FileNameW', wideNames],
  ['NSFilenamesPboardType', propertyList],
  ['public.file-url', urlList],
  ['x-special/gnome-copied-files', urlList],
  ['text/uri-list', urlList],
]

/** The files that were copied, or null where it was something else than files. */
export async function clipboardFiles(
  formats: readonly string[],
  read: (format: string) => Payload | Promise<Payload>,
): Promise<string[] | null> {
  const [format, pathsOf] = FORMATS.find(([name]) => formats.includes(name)) ?? []
  return format && pathsOf ? pathsOf(await read(format)) : null
}
