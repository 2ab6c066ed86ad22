const PREFIX = '[quorl-video] '
const MAX_LENGTH = 220

const ATTEMPT = '[0-9a-f-]{36}'
const STAGE = 'loaded|playing|error|play-rejected|binding-failed'
const REASON =
  'none|AbortError|NotAllowedError|NotSupportedError|Other|(?:DEMUXER|PIPELINE|DECODER)_ERROR_[A-Z_]{1,60}'
const VALUES = new RegExp(`^(${ATTEMPT}) (${STAGE}) ([0-4]) ([0-4]) ([0-3]) (${REASON})$`)

export interface PlayerRecord {
  readonly attempt: string
  readonly stage: string
  readonly code: number
  readonly readyState: number
  readonly networkState: number
  readonly reason: string
}

/** The page's player tells of its state by lines on the console, and can tell nothing else by them. */
export function parsePlayerLog(message: string): PlayerRecord | undefined {
  if (!message.startsWith(PREFIX) || message.length > MAX_LENGTH) return undefined
  const values = VALUES.exec(message.slice(PREFIX.length))
  if (!values) return undefined
  const [, attempt, stage, code, readyState, networkState, reason] = values
  return {
    attempt,
    stage,
    code: Number(code),
    readyState: Number(readyState),
    networkState: Number(networkState),
    reason,
  }
}
