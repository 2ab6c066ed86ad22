import type { WindowClient } from '../../../bridge/index.ts'

/** The engine may stop a little beside the place that it was sent to. */
const TOLERANCE = 0.05

/**
 * Lets a film or voice neither play nor move while the window can't be seen, whatever key asks for it.
 * Gives back what ends it, and the loading of the film.
 */
export async function bindMediaPlayback(
  media: HTMLMediaElement,
  window: Pick<WindowClient, 'subscribe'>,
  onClose: () => void,
): Promise<() => void> {
  const listening = new AbortController()
  const { signal } = listening
  let release: (() => void) | undefined
  let isHidden = false
  let confirmed = 0

  function close(): void {
    if (signal.aborted) return
    listening.abort()
    release?.()
    media.pause()
    media.removeAttribute('src')
    media.load()
  }

  function confirm(): void {
    if (!isHidden && !media.seeking) confirmed = media.currentTime
  }

  media.addEventListener('timeupdate', confirm, { signal })
  media.addEventListener(
    'seeked',
    () => {
      if (!isHidden) confirm()
      else if (Math.abs(media.currentTime - confirmed) > TOLERANCE) media.currentTime = confirmed
    },
    { signal },
  )
  media.addEventListener('play', () => isHidden && media.pause(), { signal })
  document.addEventListener(
    'keydown',
    ({ key }) => {
      if (key !== 'Escape') return
      close()
      onClose()
    },
    { signal },
  )
  try {
    release = await window.subscribe(({ visible, minimized }) => {
      if (signal.aborted) return
      isHidden = minimized || !visible
      if (!isHidden) return
      media.pause()
      if (media.seeking) media.currentTime = confirmed
    })
  } catch (error) {
    close()
    throw error
  }
  if (signal.aborted) release()
  return close
}
