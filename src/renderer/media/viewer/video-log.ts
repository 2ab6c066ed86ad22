/**
 * Writes one space-separated console line for each player event it is given, with the media
 * element's error code and states.
 */
type Stage = 'loaded' | 'playing' | 'error' | 'play-rejected' | 'binding-failed'

const ENGINE_ERROR = /\b(?:DEMUXER|PIPELINE|DECODER)_ERROR_[A-Z_]{1,60}\b/
const NAMES: readonly unknown[] = ['AbortError', 'NotAllowedError', 'NotSupportedError']

/**
 * An engine code found in the message comes first, then a listed error name; any other reason
 * becomes 'Other', so the error's free text stays out of the line.
 */
function detailOf({ error }: HTMLMediaElement, reason: unknown): string {
  const found = ENGINE_ERROR.exec(error?.message ?? '')?.[0]
  if (found) return found
  const { name } = Object(reason)
  if (NAMES.includes(name)) return name
  return reason === undefined ? 'none' : 'Other'
}

/** The main process writes the line into its log. It knows no other form. */
export function recordPlayer(
  attempt: string,
  stage: Stage,
  media: HTMLMediaElement,
  reason?: unknown,
): void {
  const { error, readyState, networkState } = media
  const fields = [attempt, stage, error?.code ?? 0, readyState, networkState]
  console.info(`[quorl-video] ${[...fields, detailOf(media, reason)].join(' ')}`)
}
