import { spawnSync } from 'node:child_process'
import { existsSync, readdirSync } from 'node:fs'
import { createRequire } from 'node:module'

interface XClient {
  GetImage(
    format: number,
    window: number,
    x: number,
    y: number,
    width: number,
    height: number,
    planes: number,
    done: (error: unknown, image?: { data: Buffer }) => void,
  ): void
  terminate(): void
  on(event: 'error', listener: (error: unknown) => void): void
}

interface XDisplay {
  client: XClient
  screen: { root: number; pixel_width: number; pixel_height: number }[]
}

interface X11 {
  createClient(
    options: { display: string },
    done: (error: unknown, display?: XDisplay) => void,
  ): XClient
}

const Z_PIXMAP = 2
const ALL_PLANES = 0xffffffff
const SOCKETS = '/tmp/.X11-unix'

/** Grey levels of a whole screen, as a picture file. */
async function capture(display: string): Promise<Uint8Array> {
  const x11: X11 = createRequire(import.meta.url)('x11')
  const { promise, resolve, reject } = Promise.withResolvers<Uint8Array>()
  const opening = x11.createClient({ display }, (error, opened) => {
    const [screen] = opened?.screen ?? []
    if (!opened || !screen) return reject(error)
    const { client } = opened
    const { root, pixel_width: width, pixel_height: height } = screen
    client.GetImage(Z_PIXMAP, root, 0, 0, width, height, ALL_PLANES, (failure, image) => {
      client.terminate()
      if (!image) return reject(failure)
      const grey = Uint8Array.from({ length: width * height }, (_, i) => image.data[i * 4 + 1] ?? 0)
      resolve(Buffer.concat([Buffer.from(`P5 ${width} ${height} 255\n`), grey]))
    })
  })
  opening.on('error', reject)
  return promise
}

/** The sign-in code in a picture, in any form that the reader knows. */
export function codeIn(picture: Uint8Array): string | undefined {
  const only = ['-Sdisable', '-Sqrcode.enable', '--nodbus']
  const { error, stdout } = spawnSync('zbarimg', ['--raw', '--quiet', ...only, '-'], {
    input: picture,
    encoding: 'utf8',
  })
  if (error) throw error
  return stdout.split('\n').find((line) => line.includes('"channelId"'))
}

/** Looks at every screen of this machine, virtual ones too. */
export async function codeOnScreens(): Promise<string | undefined> {
  const sockets = existsSync(SOCKETS) ? readdirSync(SOCKETS) : []
  const displays = new Set([process.env.DISPLAY, ...sockets.map((name) => name.replace('X', ':'))])
  for (const display of displays) {
    // A screen that is not ours to see holds no program of ours either.
    const picture = display && (await capture(display).catch(() => undefined))
    const code = picture && codeIn(picture)
    if (code) return code
  }
}
