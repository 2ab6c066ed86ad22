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

export interface Screenshot {
  readonly width: number
  readonly height: number
  readonly rgb: Buffer
}

export async function captureScreen(display: string): Promise<Screenshot> {
  const x11: X11 = createRequire(import.meta.url)('x11')
  const { promise, resolve, reject } = Promise.withResolvers<Screenshot>()
  const opening = x11.createClient({ display }, (error, opened) => {
    const [screen] = opened?.screen ?? []
    if (!opened || !screen) return reject(error)
    const { client } = opened
    const { root, pixel_width: width, pixel_height: height } = screen
    client.GetImage(Z_PIXMAP, root, 0, 0, width, height, ALL_PLANES, (failure, image) => {
      client.terminate()
      if (!image) return reject(failure)
      const rgb = Buffer.alloc(width * height * 3)
      for (let pixel = 0; pixel < width * height; pixel++) {
        rgb.writeUIntBE(image.data.readUIntLE(pixel * 4, 3), pixel * 3, 3)
      }
      resolve({ width, height, rgb })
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

export async function codeOnScreen(display: string): Promise<string | undefined> {
  // A screen that is not ours to see holds no program of ours either.
  const shot = await captureScreen(display).catch(() => undefined)
  if (!shot) return
  const header = `P6 ${shot.width} ${shot.height} 255\n`
  return codeIn(Buffer.concat([Buffer.from(header), shot.rgb]))
}

/** The own display first, then the others of this machine: the program may be on a virtual one. */
export function allDisplays(): string[] {
  const sockets = existsSync(SOCKETS) ? readdirSync(SOCKETS) : []
  const others = sockets.map((name) => name.replace('X', ':'))
  return [...new Set([process.env.DISPLAY ?? [], others].flat())]
}
