import { expect } from 'vitest'
import { eventually, onDesktop } from './testing/launch.ts'
import { movie } from './testing/movie.ts'

onDesktop(
  'shows pictures and seeks in large films of the program, and refuses others',
  async (desktop) => {
    const program = await desktop.start()
    await program.run(async ({ shell, open }) => {
      const { window, url } = await open(
        '<img id="picture"><video id="film" preload="auto"></video>',
      )
      shell.session.setFilter(
        ({ url: asked, pageId }) =>
          asked === url || (pageId === window.page.id && !asked.endsWith('/other')),
      )
    })
    const page = await program.page()
    // The engine's own encoder draws the frames.
    const frames = await page.evaluate(() =>
      ['red', 'lime', 'blue'].map((colour) => {
        const canvas = document.createElement('canvas')
        canvas.width = canvas.height = 64
        const context = canvas.getContext('2d', { alpha: false })
        if (context) context.fillStyle = colour
        context?.fillRect(0, 0, 64, 64)
        return canvas.toDataURL('image/webp', 0.9).split(',')[1]
      }),
    )
    const film = movie(
      frames.map((frame) => Buffer.from(frame, 'base64')),
      8 * 1024 * 1024,
    )

    await program.run(
      async ({ shell }, frame, film) => {
        const bytes = Buffer.from(film, 'base64')
        shell.session.handleScheme('quorl-avatar', () => {
          return {
            status: 200,
            headers: { 'Content-Type': 'image/webp' },
            body: Buffer.from(frame, 'base64'),
          }
        })
        shell.session.handleScheme('quorl-media', ({ range }) => {
          const [, from, to] = /^bytes=(\d+)-(\d+)$/.exec(range ?? '') ?? []
          const body = bytes.subarray(Number(from), Number(to) + 1)
          const end = Number(from) + body.length - 1
          return {
            status: 206,
            headers: {
              'Content-Type': 'video/webm',
              'Content-Range': `bytes ${from}-${end}/${bytes.length}`,
              'Access-Control-Allow-Origin': '*',
            },
            body,
          }
        })
      },
      frames[0],
      film.toString('base64'),
    )

    const seen = await page.evaluate(async () => {
      const show = (element: HTMLImageElement, url: string) =>
        new Promise((resolve) => {
          element.onload = () => resolve(element.naturalWidth)
          element.onerror = () => resolve('refused')
          element.src = url
        })
      const picture = document.querySelector('img') as HTMLImageElement
      const video = document.querySelector('video') as HTMLVideoElement
      const shown = await show(picture, 'quorl-avatar://ab/user/1')
      const refused = await show(picture, 'quorl-avatar://ab/other')
      video.src = 'quorl-media://asset/1'
      await new Promise((resolve) => video.addEventListener('loadeddata', resolve))
      const times = []
      for (const time of [2.5, 0.5, 1.5]) {
        video.currentTime = time
        await new Promise((resolve) => video.addEventListener('seeked', resolve, { once: true }))
        times.push(video.currentTime)
      }
      return [shown, refused, video.duration, times, video.currentSrc]
    })

    expect(seen).toEqual([64, 'refused', 3, [2.5, 0.5, 1.5], 'quorl-media://asset/1'])

    // Where the page's policy doesn't reach, the program looks into the same film.
    const pixel = await program.run(({ window, mediaUrl }) =>
      window.page.runHidden(async (url) => {
        const video = document.createElement('video')
        Object.assign(video, { crossOrigin: 'anonymous', preload: 'auto', src: url })
        await new Promise((resolve) => video.addEventListener('loadeddata', resolve))
        const context = new OffscreenCanvas(1, 1).getContext('2d')
        // The event can come a moment before the frame, and until then nothing is drawn.
        for (;;) {
          context?.drawImage(video, 0, 0)
          const rgba = [...(context?.getImageData(0, 0, 1, 1).data ?? [])]
          if (rgba[3] !== 0) return rgba.map((value) => value >> 6)
          await new Promise((resolve) => setTimeout(resolve, 20))
        }
      }, mediaUrl('quorl-media://asset/1')),
    )
    expect(pixel).toEqual([3, 0, 0, 3])
    const failure = program.run(({ window }) =>
      window.page.runHidden(() => fetch('https://quorl-media.invalid/other').then(() => 0)),
    )
    await expect(failure).rejects.toThrow('Failed to fetch')
  },
)

onDesktop('carries ranges and refusals between a page and a scheme', async (desktop) => {
  const program = await desktop.start()

  const seen = await program.run(async ({ shell, open, mediaUrl }) => {
    const { window } = await open('<p>page</p>')
    shell.session.setFilter(() => true)
    const remove = shell.session.handleScheme('quorl-media', ({ method, range }) => {
      const headers = { 'Access-Control-Allow-Origin': '*', 'Content-Type': `text/${method}` }
      if (range === 'bytes=1000-') return { status: 416, headers }
      if (range === 'bytes=13-') throw new Error('ERR_FILE_READ')
      const body = method === 'HEAD' ? undefined : Buffer.from(`${range}`)
      return { status: range ? 206 : 200, headers, body }
    })
    const ask = (request: RequestInit) =>
      window.page.runHidden(
        (url, request) =>
          fetch(url, request).then(
            async (reply) =>
              `${reply.status} ${reply.headers.get('Content-Type')} ${await reply.text()}`,
            () => 'failed',
          ),
        mediaUrl('quorl-media://asset/1'),
        request,
      )

    const ranges = ['bytes=0-99', 'bytes=1000-', 'bytes=13-']
    const answers = await Promise.all(ranges.map((Range) => ask({ headers: { Range } })))
    answers.push(await ask({ method: 'HEAD' }))
    remove()
    return [...answers, await ask({})]
  })

  expect(seen).toEqual([
    '206 text/GET bytes=0-99',
    '416 text/GET ',
    'failed',
    '200 text/HEAD ',
    'failed',
  ])
})

onDesktop(
  'decodes pictures in the hidden page, also after one has brought it down',
  async (desktop) => {
    const program = await desktop.start()
    await program.run(({ open }) => open('<p>page</p>').then(() => {}))
    const page = await program.page()
    const webp = await page.evaluate(() => {
      const canvas = Object.assign(document.createElement('canvas'), { width: 30, height: 20 })
      const context = canvas.getContext('2d')
      if (context) context.fillStyle = 'lime'
      context?.fillRect(0, 0, 30, 20)
      return canvas.toDataURL('image/webp').split(',')[1]
    })
    const svg = btoa(`<svg xmlns="http://www.w3.org/2000/svg" width="1000" height="500">
    <rect width="1000" height="500" fill="red"/></svg>`)

    /** Its size and its colour, which a canvas tells only of a picture that it may export. */
    const decode = (base64: string, type = '') =>
      program.run(
        ({ window }, ...picture) =>
          window.page.runHidden(
            async (base64, type) => {
              const bytes = Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0))
              const image = new Image()
              image.src = URL.createObjectURL(new Blob([bytes], { type }))
              await image.decode()
              const context = new OffscreenCanvas(1, 1).getContext('2d')
              context?.drawImage(image, 0, 0, 1, 1)
              const colour = [...(context?.getImageData(0, 0, 1, 1).data ?? [])]
              return [image.naturalWidth, image.naturalHeight, colour.map((value) => value >> 6)]
            },
            ...picture,
          ),
        base64,
        type,
      )

    expect(await decode(svg, 'image/svg+xml')).toEqual([1000, 500, [3, 0, 0, 3]])
    await expect(decode(btoa('no picture'))).rejects.toThrow('ERR_SHELL_HIDDEN')

    const engine = await page.context().browser()?.newBrowserCDPSession()
    const hidden = async () => {
      const found = await engine?.send('Target.getTargets', { filter: [{}] })
      return found?.targetInfos.filter(({ type }) => type === 'other') ?? []
    }
    const [{ targetId }] = await hidden()
    const stuck = program.run(({ window }) => window.page.runHidden(() => new Promise(() => {})))
    const failed = expect(stuck).rejects.toThrow('ERR_SHELL')
    await decode(webp) // by now the other function runs
    const attached = await engine?.send('Target.attachToTarget', { targetId })
    const message = JSON.stringify({ id: 1, method: 'Page.crash' })
    await engine?.send('Target.sendMessageToTarget', { ...attached, message })
    await failed

    expect(await decode(webp)).toEqual([30, 20, [0, 3, 0, 3]])
    await eventually(async () => expect(await hidden()).toHaveLength(1))
    expect(await page.textContent('p')).toBe('page')
  },
)
