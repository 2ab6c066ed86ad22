import { expect } from 'vitest'
import { onDesktop } from './testing/launch.ts'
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
        context?.drawImage(video, 0, 0)
        return [...(context?.getImageData(0, 0, 1, 1).data ?? [])].map((value) => value >> 6)
      }, mediaUrl('quorl-media://asset/1')),
    )
    expect(pixel).toEqual([3, 0, 0, 3])
    const failure = program.run(({ window }) =>
      window.page.runHidden(() => fetch('https://quorl-media.invalid/other').then(() => 0)),
    )
    await expect(failure).rejects.toThrow('Failed to fetch')
  },
)
