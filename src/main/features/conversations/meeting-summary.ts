/*
 * Turns a loosely typed meeting record into one line of text, with the host's name isolated so
 * that its direction leaves the other words alone.
 */
import { asNumber, asRecord, asText } from '@quorl/app-core/lib'
import { isolated } from '@quorl/ui-shared/i18n'
import { formatVideoTime } from '../../../bridge/media/index.ts'

const HOUR = 3600

function durationOf(seconds: number): string {
  // For 36,065 seconds, 65 remain and give "01:05", behind the hour 10.
  const rest = formatVideoTime(seconds % HOUR)
  return seconds < HOUR ? rest : `${Math.floor(seconds / HOUR)}:${rest}`
}

/** What a group keeps of one of its meetings, in one line. */
export function meetingSummary(meeting: unknown, nameOf: (did: string) => string): string {
  const { kind, hostDid, durationSec, participants } = asRecord(meeting)
  const host = isolated(nameOf(asText(hostDid)))
  // Any other kind is told as ended.
  if (kind === 'started') return `${host} 发起了群会议`
  const duration = durationOf(asNumber(durationSec))
  return `群会议已结束 · ${host} 发起 · 时长 ${duration} · ${asNumber(participants)} 人参与`
}
