export { formatVideoTime } from '../../../bridge/media/index.ts'

export const VIDEO_CONTROLS_HIDE_MS = 3000

/** A position within the film, whatever was asked for. */
export function videoTime(value: number, duration: number): number {
  if (!Number.isFinite(value) || !Number.isFinite(duration) || duration <= 0) return 0
  return Math.min(duration, Math.max(0, value))
}

/** The position at that place of the slider. */
export const videoSeekPosition = (x: number, width: number, duration: number): number =>
  width > 0 ? videoTime((x / width) * duration, duration) : 0

export const shouldHideVideoControls = (
  visible: boolean,
  playing: boolean,
  interacting: boolean,
  active: boolean,
): boolean => visible && playing && !interacting && active
