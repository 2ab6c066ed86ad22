import { CallResult, CallTerminal, TerminalSource } from '@quorl/protocol-ts'
import { bytesToHex } from '../../lib/index.ts'

/** From the weakest to the strongest: the server of the media knows best. */
const ORIGINS = ['local', 'peer', 'sidecar'] as const

/** How a call ended, and who says so. */
export interface TerminalObservation {
  readonly origin: (typeof ORIGINS)[number]
  readonly terminal: CallTerminal
}

const MEETING_ID = /^[A-Za-z0-9_-]{22}$/
const INSTANCE_ID_LENGTH = 16
const LATEST = BigInt(Number.MAX_SAFE_INTEGER)

/** Whether the record makes sense. Who called whom, and with what media, is not looked at. */
export function validTerminal(terminal: CallTerminal): boolean {
  const { meetingId, instanceId, result, source, stateVersion } = terminal
  const { connectedAtMs, answeredAtMs, endedAtMs, durationMs } = terminal
  const isWithin = (time: bigint) => time >= 0n && time <= endedAtMs
  const isTimed =
    endedAtMs > 0n &&
    endedAtMs <= LATEST &&
    durationMs <= LATEST &&
    isWithin(connectedAtMs) &&
    isWithin(answeredAtMs)
  const isFromSource =
    source === TerminalSource.TERMINAL_SOURCE_LOCAL
      ? stateVersion === 0n
      : source === TerminalSource.TERMINAL_SOURCE_SIDECAR &&
        instanceId.length === INSTANCE_ID_LENGTH &&
        stateVersion !== 0n
  const isTalk =
    result === CallResult.CALL_RESULT_ANSWERED
      ? connectedAtMs > 0n && durationMs === endedAtMs - connectedAtMs
      : connectedAtMs === 0n && durationMs === 0n
  return (
    MEETING_ID.test(meetingId) &&
    (instanceId.length === 0 || instanceId.length === INSTANCE_ID_LENGTH) &&
    result >= CallResult.CALL_RESULT_ANSWERED &&
    result <= CallResult.CALL_RESULT_FAILED &&
    isTimed &&
    isFromSource &&
    isTalk
  )
}

interface Merged {
  readonly value: TerminalObservation
  readonly decision: 'replace' | 'keep' | 'conflict'
}

/** What two records say of the call itself, where both say it. */
const IDENTITY: readonly ((terminal: CallTerminal) => string | number)[] = [
  ({ meetingId }) => meetingId,
  ({ instanceId }) => bytesToHex(instanceId),
  ({ callerDid }) => callerDid,
  ({ mediaType }) => mediaType,
]

const encoded = ({ terminal }: TerminalObservation): string =>
  bytesToHex(CallTerminal.encode(terminal).finish())

function decide(current: TerminalObservation, incoming: TerminalObservation): Merged['decision'] {
  const [known, other] = [current.terminal, incoming.terminal]
  const isOtherCall = IDENTITY.some((of) => of(known) && of(other) && of(known) !== of(other))
  const losesInstance = known.instanceId.length > 0 && other.instanceId.length === 0
  if (isOtherCall || (losesInstance && incoming.origin !== 'local')) return 'conflict'
  const isStronger = ORIGINS.indexOf(incoming.origin) - ORIGINS.indexOf(current.origin)
  if (isStronger !== 0) return isStronger > 0 ? 'replace' : 'keep'
  if (known.stateVersion !== other.stateVersion) {
    return other.stateVersion > known.stateVersion ? 'replace' : 'keep'
  }
  return encoded(current) === encoded(incoming) ? 'keep' : 'conflict'
}

/** Of two records of one call: a weaker one never takes the place of a stronger. */
export function mergeTerminal(
  current: TerminalObservation | undefined,
  incoming: TerminalObservation,
): Merged {
  const decision = current ? decide(current, incoming) : 'replace'
  return { value: decision === 'replace' || !current ? incoming : current, decision }
}
