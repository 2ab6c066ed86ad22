import { writeFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { expect, it, onTestFinished } from 'vitest'
import type { ChatAsset, ChatMessageView, ThreadSnapshot } from '../../bridge/chat/index.ts'
import type { ErrorCode } from '../../bridge/index.ts'
import { browserForTests } from '../testing/browser-for-tests.ts'
import { fakeMessage } from '../testing/fake-chat.ts'
import { openChat } from '../testing/open-chat.ts'
import { ACCOUNT } from '../testing/open-page.ts'
import { followToasts } from '../testing/toasts.ts'

const browser = browserForTests()

const asset = (id: string): ChatAsset => ({
  ...{ id, name: 'photo.jpg', mime: 'image/jpeg', bytes: 1000 },
  ...{ width: 400, height: 300 },
})

async function open() {
  const page = await browser.open('least', { account: ACCOUNT })
  onTestFinished(() => page.close())
  const images = [asset('b/0'), asset('b/1')]
  await openChat(page, [
    fakeMessage({ id: 'a', body: { kind: 'image', asset: asset('a/0') } }),
    fakeMessage({ id: 'b', body: { kind: 'album', images } }),
  ])
  return {
    page,
    change: (changes: Partial<ThreadSnapshot>) =>
      page.evaluate((changes) => program.chat.thread().change(changes), changes),
    /** What the page has asked for since the last time, once it is that much. */
    async asked(count: number) {
      await page.waitForFunction((n) => program.chat.thread().commands.length >= n, count)
      return page.evaluate(() => program.chat.thread().commands.splice(0))
    },
  }
}

it('fetches a picture, then opens it, and ends a download at its disc alone', async () => {
  const { page, change, asked } = await open()
  const tile = page.locator('[data-asset-id="a/0"]')
  await tile.click()
  const download = { action: 'download', assetId: 'a/0', intent: 'background' }
  expect(await asked(1)).toEqual([download])

  const status = 'downloading'
  await change({ downloads: { 'a/0': { status, completedBytes: 996, totalBytes: 1000 } } })
  await expect.poll(() => tile.innerText()).toBe('99%')
  await tile.click({ position: { x: 5, y: 5 } })
  await tile.locator('.transfer-disc').click()
  await tile.press('Enter')
  const cancel = { action: 'cancel-download', assetId: 'a/0' }
  expect(await asked(2)).toEqual([cancel, cancel])

  await change({ downloads: { 'a/0': { status: 'downloaded' } } })
  await tile.click()
  expect(await asked(1)).toEqual([{ action: 'preview', assetId: 'a/0' }])
  await page.getByRole('button', { name: '下载 · 相册' }).click()
  expect(await asked(1)).toEqual([{ ...download, assetId: 'b/0' }])
})

it('opens an own picture that could not be sent, and still offers to send it again', async () => {
  const { page, change, asked } = await open()
  const body = { kind: 'image', asset: asset('c/0') } as const
  const failed = fakeMessage({ id: 'c', fromMe: true, status: 'failed', body })
  await change({ messages: { status: 'ready', value: [failed] } })
  await page.locator('[data-asset-id="c/0"]').click()
  await page.getByRole('button', { name: '发送失败' }).click()
  await page.getByRole('menuitem', { name: '重新发送' }).click()
  expect(await asked(2)).toEqual([
    { action: 'preview', assetId: 'c/0' },
    { action: 'retry-message', messageId: 'c' },
  ])
})

it('shows a film of any shape in its place, with all that lies on it', async () => {
  const page = await browser.open('least', { account: ACCOUNT })
  onTestFinished(() => page.close())
  const shapes = [
    [1080, 8000],
    [1, 10_000],
    [2400, 300],
    [10_000, 1],
  ]
  const films = shapes.map(([width, height], index) => {
    const film = { ...asset(`${index}/0`), width, height, mime: 'video/mp4', durationMs: 65_000 }
    const message = fakeMessage({ fromMe: true, body: { kind: 'video', asset: film } })
    return { ...message, id: `${index}`, status: 'failed' as const }
  })
  await openChat(page, films)

  const boxes = await page.locator('.media-body').evaluateAll((all) =>
    all.map((film) => {
      const on = film.querySelectorAll('.media-tile, .media-play, .media-duration, .media-meta')
      return Array.from(on, (each) => each.getBoundingClientRect().toJSON() as DOMRect)
    }),
  )
  expect(boxes).toHaveLength(shapes.length)
  for (const [tile, ...controls] of boxes) {
    expect(tile.width).toBeLessThanOrEqual(240)
    expect(tile.height).toBeLessThanOrEqual(260)
    const isInside = ({ left, top, right, bottom }: DOMRect) =>
      left >= tile.left && top >= tile.top && right <= tile.right && bottom <= tile.bottom
    expect(controls.map(isInside)).toEqual([true, true, true])
  }
})

it('covers a small shape with a portrait, centred', async () => {
  const { page } = await open()
  const portrait = '<svg xmlns="http://www.w3.org/2000/svg" width="300" height="600"/>'
  writeFileSync(fileURLToPath(new URL('portrait.svg', page.url())), portrait)

  const sizes = await page.evaluate(() =>
    Promise.all(
      ['avatar', 'identity-avatar', 'attachment-preview'].map(async (name) => {
        const shape = document.createElement('div')
        shape.className = name
        shape.style.cssText = 'inline-size: 40px; block-size: 40px'
        const picture = shape.appendChild(new Image())
        picture.src = 'portrait.svg'
        document.querySelector('.messages-pane')?.append(shape)
        await picture.decode()
        return [picture.offsetWidth, picture.offsetHeight]
      }),
    ),
  )
  expect(sizes).toEqual(Array(3).fill([40, 40]))
})

it('takes a pasted text at once, and asks the program only for what has more to it', async () => {
  const { page } = await open()
  const input = page.getByRole('textbox', { name: '输入消息' })
  await input.focus()
  /** Tells whether the program was asked. */
  const paste = (...pictures: string[]) =>
    input.evaluate((field, pictures) => {
      let isAsked = false
      program.chat.files.paste = async () => {
        isAsked = true
        return { ok: true, value: { kind: 'empty' } }
      }
      const clipboardData = new DataTransfer()
      clipboardData.setData('text/plain', 'word')
      for (const name of pictures) clipboardData.items.add(new File([], name))
      const options = { clipboardData, bubbles: true, cancelable: true }
      field.dispatchEvent(new ClipboardEvent('paste', options))
      return isAsked
    }, pictures)
  expect([await paste(), await input.inputValue()]).toEqual([false, 'word'])
  expect([await paste('a.png'), await input.inputValue()]).toEqual([true, 'word'])
})

it('does once what somebody asks for with a double click', async () => {
  const { page, change, asked } = await open()
  const tile = page.locator('[data-asset-id="a/0"]')
  await tile.locator('.transfer-disc').dblclick()
  await change({ downloads: { 'a/0': { status: 'downloaded' } } })
  await page.locator('[data-asset-id="a/0"]:not(:has(.transfer-mask))').waitFor()
  await tile.dblclick()
  const body = { kind: 'file', asset: asset('c/0') } as const
  await change({ messages: { status: 'ready', value: [fakeMessage({ id: 'c', body })] } })
  await page.locator('[data-asset-id="c/0"]').dblclick()
  expect(await asked(3)).toEqual([
    { action: 'download', assetId: 'a/0', intent: 'background' },
    { action: 'preview', assetId: 'a/0' },
    { action: 'download', assetId: 'c/0', intent: 'open' },
  ])
})

it('closes by keyboard also after presses on the title bar', async () => {
  const { page, change, asked } = await open()
  await change({ viewer: { status: 'thumbnail', assetId: 'a/0' } })
  await page.getByRole('dialog', { name: '韩梅梅' }).waitFor()
  await page.locator('.title-bar').click()
  await page.getByRole('button', { name: '最大化窗口' }).click()
  await page.keyboard.press('Escape')
  expect(await asked(1)).toEqual([{ action: 'close-viewer' }])
})

it('steps and closes by keyboard, and leads back to the picture', async () => {
  const { page, change, asked } = await open()
  await page.locator('[data-asset-id="a/0"]').focus()
  const navigation = { index: 0, count: 3 }
  await change({ viewer: { status: 'thumbnail', assetId: 'a/0', navigation } })
  const viewer = page.getByRole('dialog', { name: '韩梅梅' })
  await page.locator('.viewer-thumbnail').click()
  expect(await asked(1)).toEqual([{ action: 'download', assetId: 'a/0', intent: 'open' }])
  const displayUrl = await page.evaluate(() => document.images[0].src) // one that may be loaded
  await change({ viewer: { status: 'image', assetId: 'a/0', navigation, displayUrl } })
  await page.locator('.viewer-canvas').waitFor()
  for (const key of ['ArrowLeft', 'ArrowRight', 'Escape']) await page.keyboard.press(key)
  expect(await asked(2)).toEqual([
    { action: 'step-media', direction: 'next' },
    { action: 'close-viewer' },
  ])
  await change({ viewer: { status: 'closed' } })
  await viewer.waitFor({ state: 'detached' })
  const focused = () => page.evaluate(() => (document.activeElement as HTMLElement).dataset.assetId)
  await expect.poll(focused).toBe('a/0')
})

it('lets a picture be saved that is too large to be shown', async () => {
  const { page, change, asked } = await open()
  const error = { code: 'ERR_PREVIEW_FAILED' } as const
  const viewer = { status: 'failed', assetId: 'a/0', error } as const
  await change({ viewer, downloads: { 'a/0': { status: 'downloaded' } } })
  await page.getByRole('dialog').getByRole('button', { name: '另存为' }).click()
  expect(await asked(1)).toEqual([{ action: 'save-as', assetId: 'a/0' }])
})

it('offers a file to be saved and found as soon as it is stored, even if it could not be sent', async () => {
  const { page, change } = await open()
  const body = { kind: 'file', asset: asset('c/0') } as const
  const file = fakeMessage({ id: 'c', fromMe: true, body })
  const bubble = page.locator('[data-kind="file"]')
  const menuOf = async (status: 'sending' | 'failed', actions: ChatMessageView['actions']) => {
    await change({ messages: { status: 'ready', value: [{ ...file, status, actions }] } })
    await bubble.click({ button: 'right' })
    const entries = await page.locator('[role="menu"] :is(button, hr)').allInnerTexts()
    await page.keyboard.press('Escape')
    return entries
  }
  expect(await menuOf('sending', ['delete-local'])).toEqual(['删除'])
  const entries = ['转发', '在文件夹中显示', '另存为', '', '删除'] // a line parts the last
  expect(await menuOf('failed', ['delete-local', 'forward'])).toEqual(entries)
})

type Attachments = ThreadSnapshot['attachments']

/** One file of that selection, as the user is about to send it. */
function draftOf(selectionId: string, changes = {}): Attachments {
  const facts = { name: 'a.txt', bytes: 5, mime: 'text/plain', sendAs: 'file' } as const
  const items = [{ id: selectionId, token: selectionId, ...facts }]
  const selection = { selectionId, source: 'drop', items, rejected: [] } as const
  const plan = [{ id: selectionId, kind: 'file', attachmentIds: [selectionId] }] as const
  return { status: 'confirming', selection, caption: '', plan, ...changes }
}

it('sends the caption before the files, only if it was changed, and both again if they are refused', async () => {
  const { page, change, asked } = await open()
  const send = page.getByRole('dialog').getByRole('button', { name: '发送' })
  await change({ attachments: draftOf('1') })
  const caption = page.getByRole('textbox', { name: '添加说明' })
  await caption.fill('x'.repeat(1001))
  const text = 'x'.repeat(1000)
  expect(await caption.inputValue()).toBe(text)
  await page.evaluate(() => {
    program.chat.thread().refuse = ({ action }) =>
      action === 'submit-attachments' ? 'ERR_FORBIDDEN' : undefined
  })
  const told = page.getByText('附件操作失败，请重试。').waitFor()
  await send.click()
  const submit = { action: 'submit-attachments' }
  expect(await asked(2)).toEqual([{ action: 'set-caption', text }, submit])

  // Nothing in the draft says that they were refused, and they may be sent later.
  await told
  await change({ attachments: draftOf('1', { caption: text }) })
  await caption.press('Enter')
  expect(await asked(1)).toEqual([submit])

  // The program takes the dialog away, also where the control that had the focus can't keep it.
  await caption.focus()
  await change({ attachments: draftOf('1', { status: 'submitting' }) })
  await page.waitForFunction(() => document.activeElement === document.body)
  for (let count = 0; count < 3; count++) await page.keyboard.press('Escape')
  expect(await page.getByRole('dialog').count()).toBe(1)
  const close = { action: 'close-attachments' }
  expect(await asked(3)).toEqual([close, close, close])
  await page.getByRole('dialog').getByRole('button', { name: '取消' }).click()
  expect(await asked(1)).toEqual([{ action: 'cancel-attachments' }])
})

it('tells of files that could not be sent where their dialog is gone', async () => {
  const { page, change } = await open()
  const told = await followToasts(page)
  /** Sends a file, and gives what ends that with a failure. */
  async function send(selectionId: string) {
    const end = await page.evaluateHandle(() => {
      const { promise, resolve } = Promise.withResolvers<ErrorCode>()
      program.chat.thread().refuse = ({ action }) =>
        action === 'submit-attachments' ? promise : undefined
      return { resolve }
    })
    await change({ attachments: draftOf(selectionId) })
    await page.getByRole('dialog').getByRole('button', { name: '发送' }).click()
    return (code: ErrorCode) => end.evaluate(({ resolve }, code) => resolve(code), code)
  }

  const failClosed = await send('1')
  await change({ attachments: { status: 'closed' } })
  await failClosed('ERR_FILE_UNAVAILABLE')
  await told('文件已更改或无法读取，请重新选择。')

  const failBehindOthers = await send('2')
  await change({ attachments: draftOf('3') })
  await failBehindOthers('ERR_FILE_TOO_LARGE')
  await told('文件超过 100 MiB，无法发送。')

  const failWhileChoosing = await send('4')
  await change({ attachments: { status: 'closed' } })
  await page.evaluate(() => {
    Object.assign(program.chat.files, { pick: () => new Promise(() => {}) })
  })
  await page.getByRole('button', { name: '附件' }).click()
  await page.getByRole('menuitem', { name: '文件' }).click()
  await change({ attachments: draftOf('4', { status: 'failed', error: { code: 'ERR_NETWORK' } }) })
  await failWhileChoosing('ERR_SEND_FAILED')
  await told('附件操作失败，请重试。')

  const failInOtherChat = await send('5')
  await change({ attachments: { status: 'closed' } })
  await page.getByRole('button', { name: /李雷/ }).click()
  await page.locator('.chat-header').getByText('李雷').waitFor()
  await failInOtherChat('ERR_DISK_FULL')
  await told('磁盘空间不足，无法保存待发送附件。')
})

it('covers the chat only while files are dragged over it, whatever changes below them', async () => {
  const { page, change } = await open()
  const cover = page.getByText('拖到这里发送')
  const session = await page.context().newCDPSession(page)
  const data = { items: [], files: ['/a.txt'], dragOperationsMask: 1 }
  async function drag(type: 'dragEnter' | 'dragOver', target: string): Promise<void> {
    const { x = 0, y = 0 } = (await page.locator(target).first().boundingBox()) ?? {}
    await session.send('Input.dispatchDragEvent', { type, x: x + 5, y: y + 5, data })
  }
  await drag('dragEnter', '.message .bubble')
  await cover.waitFor()
  await change({ messages: { status: 'ready', value: [fakeMessage({ id: 'c', text: 'hi' })] } })
  await page.locator('[data-message-id="c"]').waitFor()
  await drag('dragOver', '.message .bubble')
  expect(await cover.count()).toBe(1)
  await drag('dragOver', '.conversations-pane')
  await cover.waitFor({ state: 'detached' })
})

it('lets the user write on where no file was chosen', async () => {
  const { page } = await open()
  await page.getByRole('button', { name: '附件' }).click()
  const item = page.getByRole('menuitem', { name: '文件' })
  await item.click()
  await item.waitFor({ state: 'detached' })
  await page.keyboard.type('hi')
  expect(await page.locator('textarea').inputValue()).toBe('hi')
})
