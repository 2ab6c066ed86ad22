/** What the hidden page found out about a film. */
export type FilmFindings =
  | {
      readonly failed: false
      readonly firstFrameMs: number
      readonly width: number
      readonly height: number
      readonly durationMs: number
      /** A PNG in base64, if it was asked for. */
      readonly png?: string
    }
  | {
      readonly failed: true
      readonly stage: string
      readonly firstFrameMs?: number
      /** That of the player; 0 without one. */
      readonly code: number
      readonly readyState: number
      readonly networkState: number
      readonly reason: string
    }

/** Runs in the page, as text: it uses nothing around it. A width of 0 asks for no picture. */
export async function probeFilm(
  url: string,
  pictureWidth: number,
  timeoutMs: number,
): Promise<FilmFindings> {
  const video = document.createElement('video')
  const start = performance.now()
  let stage = 'first-frame'
  let firstFrameMs: number | undefined
  let timer: ReturnType<typeof setTimeout> | undefined

  const firstFrame = () =>
    new Promise<void>((resolve, reject) => {
      const fail = () => reject(new Error('ERR_PREVIEW_FAILED'))
      video.addEventListener('loadeddata', () => resolve(), { once: true })
      video.addEventListener('error', fail, { once: true })
      timer = setTimeout(() => {
        stage = 'first-frame-timeout'
        fail()
      }, timeoutMs)
      Object.assign(video, { muted: true, preload: 'auto', crossOrigin: 'anonymous', src: url })
      video.load()
    })

  /** The event can come a moment before the frame, and until then nothing is drawn. */
  async function drawFrame(): Promise<string | undefined> {
    const canvas = document.createElement('canvas')
    canvas.width = Math.min(video.videoWidth, pictureWidth)
    canvas.height = Math.max(1, Math.round((video.videoHeight * canvas.width) / video.videoWidth))
    const context = canvas.getContext('2d')
    if (!context) throw new Error('ERR_PREVIEW_FAILED')
    for (;;) {
      context.drawImage(video, 0, 0, canvas.width, canvas.height)
      if (context.getImageData(0, 0, 1, 1).data[3] !== 0) break
      if (performance.now() - start > timeoutMs) throw new Error('ERR_PREVIEW_FAILED')
      await new Promise((resolve) => setTimeout(resolve, 20))
    }
    stage = 'png'
    return canvas.toDataURL('image/png').split(',')[1]
  }

  try {
    await firstFrame()
    firstFrameMs = Math.round(performance.now() - start)
    stage = 'metadata'
    const { videoWidth: width, videoHeight: height, duration } = video
    if (width === 0 || !Number.isFinite(duration)) throw new Error('ERR_PREVIEW_FAILED')
    const facts = { firstFrameMs, width, height, durationMs: Math.round(duration * 1000) }
    stage = 'canvas'
    const png = pictureWidth > 0 ? await drawFrame() : undefined
    return { failed: false, ...facts, png }
  } catch (error) {
    const { error: fault, readyState, networkState } = video
    const said = /(?:DEMUXER|PIPELINE|DECODER)_ERROR_[A-Z_]{1,60}/.exec(fault?.message ?? '')?.[0]
    const name = error instanceof Error ? error.name : ''
    const named = ['SecurityError', 'EncodingError', 'InvalidStateError'].includes(name)
    const reason = said ?? (named ? name : 'none')
    const code = fault?.code ?? 0
    return { failed: true, stage, firstFrameMs, code, readyState, networkState, reason }
  } finally {
    clearTimeout(timer)
    video.pause()
    video.removeAttribute('src')
    video.load() // lets go of the decoder
  }
}
