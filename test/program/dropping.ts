import type { Page } from 'playwright-core'
import type { DesktopGlobals } from '../../src/bridge/index.ts'
import type { FilePick } from '../../src/bridge/media/index.ts'

/** The engine records it: half a second of a picture that changes its colour. */
export const recordFilm = async (page: Page): Promise<Buffer> => {
  const film = await page.evaluate(async () => {
    const canvas = document.createElement('canvas')
    canvas.width = 640
    canvas.height = 360
    const context = canvas.getContext('2d')
    const draw = () => {
      if (context) context.fillStyle = `hsl(${performance.now() % 360} 90% 50%)`
      context?.fillRect(0, 0, 640, 360)
    }
    draw()
    const drawing = setInterval(draw, 40)
    const mimeType = 'video/mp4;codecs=avc1.42001f'
    const recorder = new MediaRecorder(canvas.captureStream(25), { mimeType })
    const recorded = new Promise<Blob>((resolve) => {
      recorder.ondataavailable = ({ data }) => resolve(data)
    })
    recorder.start()
    await new Promise((resolve) => setTimeout(resolve, 500))
    recorder.stop()
    clearInterval(drawing)
    const bytes = new Uint8Array(await (await recorded).arrayBuffer())
    return btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''))
  })
  const bytes = Buffer.from(film, 'base64')
  // On a busy computer, that time may pass with few of its 13 frames, or none: that is no film.
  return bytes.length > 8000 ? bytes : recordFilm(page)
}

interface Place {
  readonly x: number
  readonly y: number
}

/** Does what the file manager does when files are dragged there. */
async function dropAt(page: Page, place: Place, files: readonly string[]): Promise<void> {
  const session = await page.context().newCDPSession(page)
  await page.waitForSelector('[data-desktop-file-drop="enabled"]')
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    const data = { items: [], files: [...files], dragOperationsMask: 1 }
    await session.send('Input.dispatchDragEvent', { type, ...place, data })
  }
}

/** Drops the files onto the chat that is open. */
export async function dropOnChat(page: Page, ...files: string[]): Promise<void> {
  const chat = await page.locator('[data-desktop-file-drop="enabled"]').boundingBox()
  if (!chat) throw new Error('the chat takes no files')
  await dropAt(page, { x: chat.x + chat.width / 2, y: chat.y + chat.height / 2 }, files)
}

/** Drops the files onto the page, as from the file manager. */
export async function drop(page: Page, ...files: string[]): Promise<FilePick> {
  const dropped = page.evaluate(async () => {
    const { desktopApp, desktopChatFiles } = globalThis as unknown as DesktopGlobals
    document.body.dataset.desktopFileDrop = 'enabled'
    document.addEventListener('dragover', (event) => event.preventDefault())
    const told = await new Promise<Parameters<Parameters<typeof desktopChatFiles.onDrop>[0]>[0]>(
      (resolve) => {
        desktopChatFiles.onDrop(resolve)
        // What a script makes up is no drop of the user's.
        const dataTransfer = new DataTransfer()
        dataTransfer.items.add(new File(['x'], 'made'))
        document.body.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true }))
      },
    )
    if (!told.ok) throw new Error(told.error.code)
    const { account, generation } = (await desktopApp.connect()).session
    const session = { account: account ?? '', generation }
    const picked = await desktopChatFiles.drop({ session, ticket: told.value.ticket })
    if (!picked.ok) throw new Error(picked.error.code)
    return picked.value
  })
  await dropAt(page, { x: 20, y: 20 }, files)
  return dropped
}
