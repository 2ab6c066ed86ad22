/*
 * Takes pictures of media messages, the viewer and the attachment draft. Loading the module builds
 * the messages and registers a drawing for each picture they name; media then writes the drawings
 * beside the page, opens the chat and moves it from state to state. Downloads, viewer and draft
 * refer to the assets by id, so they must come from the same constants as the messages.
 */
import { writeFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import type { Page } from 'playwright-core'
import type { ChatAsset, ChatFileAsset, ViewerState } from '../../bridge/chat/index.ts'
import { fakeMessage } from './fake-chat.ts'
import { openChat } from './open-chat.ts'

type Shoot = (name: string) => Promise<unknown>

const own = { fromMe: true, timestamp: Date.now() }
const actions = ['delete-local', 'reply', 'forward', 'select'] as const

/**
 * File names and their SVG text, gathered while the module loads and written out once at the start
 * of media. A picture first named after that would have no file.
 */
const pictures = new Map<string, string>()

/** The page takes pictures from its own folder alone. */
function picture(hue: number, width = 400, height = 300): string {
  // The height isn't part of the name, so two pictures of the same hue and width but different
  // heights would overwrite each other.
  const name = `picture-${hue}-${width}.svg`
  pictures.set(
    name,
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">
      <rect width="100%" height="100%" fill="hsl(${hue} 60% 60%)"/>
      <circle cx="50%" cy="50%" r="25%" fill="hsl(${hue} 90% 90%)"/></svg>`,
  )
  return name
}

/**
 * Counts the assets, so the order of the constants below fixes their ids and colours.
 */
let assets = 0
/**
 * The id is made before the picture, so the first asset has the id 0/0 and hue 1 * 50 = 50. The
 * fields in more come last and win, but the default picture is registered even when another one
 * replaces it.
 */
const asset = (more: Partial<ChatAsset> = {}): ChatAsset => ({
  id: `${assets++}/0`,
  name: 'photo.jpg',
  mime: 'image/jpeg',
  bytes: 2_400_000,
  width: 400,
  height: 300,
  displayUrl: picture(assets * 50),
  ...more,
})
/**
 * The explicit undefined overwrites the default picture; leaving the key out would keep it.
 */
const file = (name: string): ChatAsset => ({
  ...asset({ name, mime: 'application/pdf', displayUrl: undefined }),
})

const photo = asset()
const film = asset({ name: 'film.mp4', mime: 'video/mp4', durationMs: 65_000 })
const tall = asset({ width: 300, height: 600, displayUrl: picture(300, 300, 600) })
const album = Array.from({ length: 5 }, () => asset())
const pdf = file('二零二六年度项目预算与执行情况的详细说明最终版.backup.pdf')
const here = { status: 'downloaded' } as const
/**
 * The ratio is rounded: 1,000,000 of 2,400,000 is about 0.417.
 */
const upload = { completedBytes: 1_000_000, totalBytes: 2_400_000, ratio: 0.42 }
const voice = asset({ name: 'voice.m4a', durationMs: 5000, displayUrl: undefined })
/**
 * U+202E turns the text after it from right to left, so where it takes effect the name reads
 * fdpexe.png, although it ends in .exe.
 */
const failedFile = file('fdp\u202egnp.exe')
const coming = file('slides.pdf')

const MESSAGES = [
  fakeMessage({ body: { kind: 'image', asset: photo } }),
  fakeMessage({ body: { kind: 'image', asset: tall, caption: '周末拍的，风很大。' } }),
  fakeMessage({ body: { kind: 'album', images: album } }),
  fakeMessage({ ...own, status: 'read', body: { kind: 'video', asset: film } }),
  fakeMessage({ ...own, status: 'sending', upload, body: { kind: 'image', asset: asset() } }),
  fakeMessage({ ...own, status: 'failed', upload, body: { kind: 'image', asset: asset() } }),
  fakeMessage({ body: { kind: 'voice', asset: voice } }),
  fakeMessage({ body: { kind: 'file', asset: pdf } }),
  fakeMessage({ body: { kind: 'file', asset: failedFile } }),
  fakeMessage({ body: { kind: 'file', asset: coming, caption: '明天要用的' } }),
  fakeMessage({ ...own, status: 'delivered', body: { kind: 'file', asset: file('notes.txt') } }),
  fakeMessage({ ...own, status: 'sending', upload, body: { kind: 'file', asset: file('a.zip') } }),
  fakeMessage({ ...own, status: 'failed', body: { kind: 'file', asset: file('backup.tar.gz') } }),
].map((message, index) => ({ ...message, id: String(index), actions }))

/**
 * Keyed by asset id, not by message id. Files without an entry, such as the long-named one, have
 * no download state; the two under way stand at half.
 */
const downloads = {
  [film.id]: here,
  [tall.id]: here,
  [album[0].id]: { status: 'downloading', completedBytes: 1_200_000, totalBytes: 2_400_000 },
  [failedFile.id]: { status: 'failed', error: { code: 'ERR_DOWNLOAD_FAILED' } },
  [coming.id]: { status: 'downloading', completedBytes: 1_200_000, totalBytes: 2_400_000 },
} as const

/**
 * Spreading false adds nothing, so an attachment sent as a file has no picture. Ids must be
 * numeric, as the hue is worked out from them: 2 gives 140.
 */
const chosen = (id: string, sendAs: ChatFileAsset['sendAs'], name: string): ChatFileAsset => ({
  ...{ id, token: id, name, bytes: 1_572_864, mime: 'image/jpeg', sendAs },
  ...(sendAs === 'image' && { displayUrl: picture(Number(id) * 70) }),
})

/**
 * The plan refers to the items by id: the two pictures go together as one album, the file by
 * itself. Each step bears the id of its first attachment.
 */
const draft = {
  status: 'failed',
  selection: {
    selectionId: '1',
    source: 'drop',
    items: [
      chosen('1', 'image', 'beach.jpg'),
      chosen('2', 'image', 'sunset.jpg'),
      chosen('3', 'file', 'notes.pdf'),
    ],
    rejected: [{ name: 'film.mov', code: 'ERR_FILE_TOO_LARGE' }],
  },
  caption: '',
  plan: [
    { id: '1', kind: 'album', attachmentIds: ['1', '2'] },
    { id: '3', kind: 'file', attachmentIds: ['3'] },
  ],
  error: { code: 'ERR_FILE_UNAVAILABLE' },
} as const

/** Pictures, films, voices and files, and the viewer. */
export async function media(page: Page, shoot: Shoot): Promise<void> {
  // Has to happen before the chat is opened, or the pictures would be missing when it asks for
  // them. The names are resolved against the page's address, which must be a file URL for
  // fileURLToPath to accept it.
  for (const [name, drawing] of pictures) {
    writeFileSync(fileURLToPath(new URL(name, page.url())), drawing)
  }
  await openChat(page, MESSAGES)
  // Sent as JSON text, which drops keys that are undefined. A key left out of the change is not
  // mentioned to the page at all.
  const change = (state: object) =>
    page.evaluate((state) => program.chat.thread().change(JSON.parse(state)), JSON.stringify(state))
  await change({ downloads })
  // In turn the tall picture with its caption, the own film, the own picture that failed to send,
  // and the file being downloaded.
  for (const id of [1, 3, 5, 9]) {
    await page.locator(`[data-message-id="${id}"]`).scrollIntoViewIfNeeded()
    await shoot(`media-${id}`)
  }
  await page.locator('[data-message-id="10"] .bubble').hover()
  await shoot('media-12')

  const navigation = { index: 1, count: 4 }
  const seen = { assetId: tall.id, navigation }
  // The image entry names its picture after the files were written. That works because the tall
  // asset has already registered the same hue and size.
  const viewers: Readonly<Record<string, ViewerState>> = {
    thumbnail: { status: 'thumbnail', assetId: photo.id, navigation },
    image: { ...seen, status: 'image', displayUrl: picture(300, 300, 600) },
    failed: { ...seen, status: 'failed', error: { code: 'ERR_PREVIEW_FAILED' } },
    unsupported: { ...seen, status: 'unsupported' },
    loading: { ...seen, status: 'loading' },
  }
  for (const [name, viewer] of Object.entries(viewers)) {
    await change({ viewer })
    await shoot(`viewer-${name}`)
  }
  // Closes the viewer in the same change that brings up the draft, so that it doesn't cover it.
  await change({ viewer: { status: 'closed' }, attachments: draft })
  await shoot('attachments')
  await change({ attachments: { status: 'closed' } })
  await page.getByRole('button', { name: '附件' }).click()
  await shoot('attachment-menu')
  await page.keyboard.press('Escape')
  // The event is made inside the page, where a DataTransfer can be given a file as in a real drag.
  // It bubbles, so handlers above the pane hear it as well. No leave or drop follows, so this
  // comes at the very end.
  await page.locator('.messages-pane').evaluate((pane) => {
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(new File(['x'], 'x'))
    pane.dispatchEvent(new DragEvent('dragenter', { dataTransfer, bubbles: true }))
  })
  await shoot('attachment-drop')
}
