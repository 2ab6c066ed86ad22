import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { promisify } from 'node:util'

type Reply<T> = (error: unknown, reply: T) => void

interface XClient {
  QueryTree(window: number, done: Reply<{ children: number[] }>): void
  GetGeometry(window: number, done: Reply<{ width: number; height: number }>): void
  GetImage(
    format: number,
    window: number,
    x: number,
    y: number,
    width: number,
    height: number,
    planes: number,
    done: Reply<{ data: Buffer }>,
  ): void
  terminate(): void
  on(event: 'error', listener: (error: unknown) => void): void
}

interface XDisplay {
  client: XClient
  screen: { root: number }[]
}

interface X11 {
  createClient(options: { display: string }, done: Reply<XDisplay>): XClient
}

const Z_PIXMAP = 2
const ALL_PLANES = 0xffffffff
const SMALLEST_CODE = 200

/** Where `npm start` notes the display of the program, for as long as that runs. */
export const DISPLAY_FILE = join(import.meta.dirname, '../../../.dev/display')

export interface Screenshot {
  readonly width: number
  readonly height: number
  readonly rgb: Buffer
}

async function onDisplay<T>(display: string, use: (client: XClient, root: number) => Promise<T>) {
  const x11: X11 = createRequire(import.meta.url)('x11')
  const { client, screen } = await new Promise<XDisplay>((resolve, reject) => {
    x11
      .createClient({ display }, (error, opened) => (error ? reject(error) : resolve(opened)))
      .on('error', reject)
  })
  try {
    return await use(client, screen[0].root)
  } finally {
    client.terminate()
  }
}

async function capture(client: XClient, window: number): Promise<Screenshot> {
  const { width, height } = await promisify(client.GetGeometry.bind(client))(window)
  const { data } = await promisify((done: Reply<{ data: Buffer }>) =>
    client.GetImage(Z_PIXMAP, window, 0, 0, width, height, ALL_PLANES, done),
  )()
  const rgb = Buffer.alloc(width * height * 3)
  for (let pixel = 0; pixel < width * height; pixel++) {
    rgb.writeUIntBE(data.readUIntLE(pixel * 4, 3), pixel * 3, 3)
  }
  return { width, height, rgb }
}

export const captureScreen = (display: string): Promise<Screenshot> => onDisplay(display, capture)

/** What a sign-in code and a wallet's code have in them, and no other. */
export type CodeMark = '"channelId"' | 'wc:'

/** The code in a picture, in any form that the reader knows. */
export function codeIn(picture: Uint8Array, mark: CodeMark = '"channelId"'): string | undefined {
  const only = ['-Sdisable', '-Sqrcode.enable', '--nodbus']
  const { error, stdout } = spawnSync('zbarimg', ['--raw', '--quiet', ...only, '-'], {
    input: picture,
    encoding: 'utf8',
  })
  if (error) throw error
  return stdout.split('\n').find((line) => line.includes(mark))
}

/** Each by itself: under Wayland, the screen as a whole is not to be had. */
async function captureWindows(client: XClient, root: number): Promise<Screenshot[]> {
  const { children } = await promisify(client.QueryTree.bind(client))(root)
  const shots = await Promise.allSettled(children.map((window) => capture(client, window)))
  return shots.flatMap((shot) => (shot.status === 'fulfilled' ? [shot.value] : []))
}

const ppm = ({ width, height, rgb }: Screenshot): Buffer =>
  Buffer.concat([Buffer.from(`P6 ${width} ${height} 255\n`), rgb])

/** Four pixels for each: a reader loses the way where two and a bit of them make a module. */
function doubled({ width, height, rgb }: Screenshot): Screenshot {
  const row = width * 2 * 3
  const large = Buffer.alloc(row * height * 2)
  for (let y = 0; y < height; y++) {
    const start = y * 2 * row
    for (let x = 0; x < width * 2; x++) {
      const from = (y * width + (x >> 1)) * 3
      rgb.copy(large, start + x * 3, from, from + 3)
    }
    large.copy(large, start + row, start, start + row)
  }
  return { width: width * 2, height: height * 2, rgb: large }
}

export async function codeOnScreen(display: string, mark?: CodeMark): Promise<string | undefined> {
  // A display that is not ours to see holds no program of ours either.
  const windows = await onDisplay(display, captureWindows).catch(() => [])
  // X refuses a window that reaches beyond the screen's edge.
  const screen = await captureScreen(display).catch(() => [])
  const large = windows.filter(({ width, height }) => Math.min(width, height) >= SMALLEST_CODE)
  for (const shot of [large, screen].flat()) {
    const code = codeIn(ppm(shot), mark)
    if (code) return code
  }
  for (const shot of large) {
    const code = codeIn(ppm(doubled(shot)), mark)
    if (code) return code
  }
}

/** No others: a code on some other display would be that of another network's program. */
export function programDisplays(): string[] {
  const noted = existsSync(DISPLAY_FILE) ? readFileSync(DISPLAY_FILE, 'utf8') : []
  return [...new Set([noted, process.env.DISPLAY ?? []].flat())]
}
