// A process that opens pictures and knows nothing else. It gets one after the other on its input, each
// behind the words of its request, and answers in the same way. Of the program, it can import only what
// lies in this folder: its sandbox shows it nothing else.
import { execFileSync } from 'node:child_process'
import { readFileSync, readSync, writeFileSync } from 'node:fs'
import sharp, { type Sharp } from 'sharp'
import { type Request, WORDS_BYTES, wordsOf } from './words.ts'

/** More could fill the memory of whoever opens it. */
const MOST_PIXELS = 64_000_000
/** Phones make photos of 200 megapixels, which can be drawn small without being unfolded whole. */
const MOST_PHOTO_PIXELS = 250_000_000
const PREVIEW_SIDE = 320
/** More than a window shows of an avatar, also on a dense screen. */
const AVATAR_SIDE = 512
/** Twice the side of a picture in a chat, for dense screens. */
const TILE_SIDE = 520
/** What a page draws by the hundred at its full size without being slowed down. */
const LIGHT = { bytes: 256 * 1024, side: 1024 }
/** More than a screen has. */
const VIEWER_SIDE = 4096
/** What moves keeps the page busy for as long as it is in sight, with so many pixels a second. */
const MOST_MOVING = { avatar: 1_000_000, photo: 4_000_000 }
/** However slowly it moves, each frame has to be drawn in a moment. */
const MOMENT_MS = 100
const MOST_FRAMES = 1000
const MOST_MOVING_BYTES = 1024 * 1024

const PHOTOS: readonly string[] = ['jpeg', 'png', 'webp']
/** Whatever else the library can read stays closed. */
const LOADERS = ['Jpeg', 'Png', 'Webp', 'Nsgif', 'Svg', 'Heif']

sharp.cache(false) // each picture is opened once
sharp.concurrency(1)
sharp.block({ operation: ['VipsForeignLoad'] })
sharp.unblock({ operation: LOADERS.map((name) => `VipsForeignLoad${name}`) })

/** Reads no more than the size. */
async function open(file: Uint8Array, mostPixels = MOST_PIXELS, density?: number) {
  const options = { failOn: 'error', limitInputPixels: mostPixels, density } as const
  const picture = sharp(file, options).autoOrient()
  const { autoOrient, format, delay } = await picture.metadata()
  const { width, height } = autoOrient
  if (format === 'svg' && !density) {
    // It has no pixels yet: it is drawn as large as it will be shown.
    const scale = AVATAR_SIDE / Math.max(width, height)
    try {
      return await open(file, mostPixels, Math.max(1, 72 * scale))
    } catch {
      // In millimetres or points, its size grows with the density too.
      return open(file, mostPixels, 72 * Math.sqrt(scale))
    }
  }
  if (width * height > mostPixels) throw new Error('too many pixels')
  return { width, height, format, delay, picture }
}

async function openPhoto(file: Uint8Array, mostPixels = MOST_PIXELS) {
  const photo = await open(file, mostPixels)
  const { width, height, format } = photo
  if (!PHOTOS.includes(format)) throw new Error('no photo')
  if (format !== 'jpeg' && width * height > MOST_PIXELS) throw new Error('too many pixels')
  return photo
}

type Opened = Awaited<ReturnType<typeof open>>

/** Whether the page may have the file itself, so that it moves there. */
function mayMove(file: Uint8Array, opened: Opened, mostMoving: number): boolean {
  const { width, height, format, delay: frames } = opened
  if (format !== 'webp' || !frames) return false
  const isShort = frames.length <= MOST_FRAMES && file.length <= MOST_MOVING_BYTES
  const briefest = Math.min(...frames, MOMENT_MS)
  return isShort && width * height <= (briefest / 1000) * mostMoving
}

const inside = (picture: Sharp, width: number, height = width): Sharp =>
  picture.resize(width, height, { fit: 'inside', withoutEnlargement: true })

interface Drawing {
  /** Of the whole picture, upright. */
  readonly width: number
  readonly height: number
  /** Missing where the size is enough, or the file can be shown as it is. */
  readonly picture?: Sharp
}

interface Options {
  readonly side?: number
  readonly quality?: number
}

/** What each is for stands with the functions that ask for them. */
const tasks = {
  async avatarPreview(file) {
    const avatar = await open(file)
    return { ...avatar, picture: inside(avatar.picture, PREVIEW_SIDE).png() }
  },

  async squareAvatar(file) {
    const photo = await openPhoto(file)
    const side = Math.min(photo.width, photo.height)
    return { ...photo, picture: photo.picture.resize(side, side).png({ adaptiveFiltering: true }) }
  },

  async avatarForPage(file) {
    const avatar = await open(file)
    if (mayMove(file, avatar, MOST_MOVING.avatar)) return { ...avatar, picture: undefined }
    return { ...avatar, picture: inside(avatar.picture, AVATAR_SIDE).png() }
  },

  async tile(file) {
    const photo = await openPhoto(file, MOST_PHOTO_PIXELS)
    if (mayMove(file, photo, MOST_MOVING.photo)) return { ...photo, picture: undefined }
    const isLight = file.length <= LIGHT.bytes && Math.max(photo.width, photo.height) <= LIGHT.side
    return { ...photo, picture: inside(photo.picture, isLight ? LIGHT.side : TILE_SIDE) }
  },

  async photoSize(file) {
    return { ...(await openPhoto(file, MOST_PHOTO_PIXELS)), picture: undefined }
  },

  async smallJpeg(file, { side = TILE_SIDE, quality }) {
    const photo = await openPhoto(file, MOST_PHOTO_PIXELS)
    const small = inside(photo.picture, side).flatten({ background: 'white' })
    return { ...photo, picture: small.jpeg({ quality }) }
  },

  async photoPreview(file) {
    const photo = await openPhoto(file)
    // A long drawing keeps its width, but not without end.
    return { ...photo, picture: inside(photo.picture, PREVIEW_SIDE, 8 * PREVIEW_SIDE).png() }
  },

  async viewerPicture(file) {
    const photo = await openPhoto(file)
    return {
      ...photo,
      picture: inside(photo.picture, VIEWER_SIDE).webp({ quality: 90, effort: 1 }),
    }
  },
} satisfies Record<string, (file: Uint8Array, options: Options) => Promise<Drawing>>

export type Task = keyof typeof tasks

const LOOK_MS = 50
const LARGE_BYTES = 1024 * 1024

function read(size: number): Buffer {
  const bytes = Buffer.allocUnsafeSlow(size)
  for (let at = 0; at < size; ) {
    const length = readSync(0, bytes, at, size - at, null)
    if (length === 0) process.exit() // the program has ended
    at += length
  }
  return bytes
}

function answer(width: number, height: number, picture: Uint8Array = new Uint8Array()): void {
  writeFileSync(1, Buffer.concat([wordsOf({ width, height, bytes: picture.length }), picture]))
}

/** Beyond what the process has by now, most of which it never touches. */
function limitMemory(mostBytes: number): void {
  const [, kib] = /^VmData:\s+(\d+)/m.exec(readFileSync('/proc/self/status', 'utf8')) ?? []
  const limit = 1024 * Number(kib) + mostBytes
  execFileSync('/usr/bin/prlimit', [`--pid=${process.pid}`, `--data=${limit}`])
}

/** By the time that it has kept a processor busy: on a busy computer, that takes longer. */
function endAfter(mostMs: number): NodeJS.Timeout {
  const start = process.cpuUsage()
  return setInterval(() => {
    const { user, system } = process.cpuUsage(start)
    // An exit would wait for the picture.
    if (user + system > 1000 * mostMs) process.kill(process.pid, 'SIGKILL')
  }, LOOK_MS)
}

async function run({ task, mostMs, ...options }: Request, file: Uint8Array): Promise<void> {
  const limit = endAfter(mostMs)
  try {
    const { width, height, picture } = await tasks[task](file, options)
    answer(width, height, await picture?.toBuffer())
  } catch {
    answer(0, 0) // it is no picture, or takes too much memory
  }
  clearInterval(limit)
}

limitMemory(Number(process.argv[2]))
answer(0, 0)
for (;;) {
  const request: Request = JSON.parse(read(WORDS_BYTES).toString())
  await run(request, read(request.bytes))
  if (request.bytes > LARGE_BYTES) gc?.() // or the next picture would have less memory
}
