import { formatVideoTime } from '../media/index.ts'

/** What a conversation tells of a call that is over. */
export interface CallRecordView {
  /** What it may be grows with the peers' programs. */
  readonly result: string
  /** This account has called. */
  readonly fromMe: boolean
  readonly durationMs?: number
}

/** The wording of a result for whoever has called, and for whoever was called. */
function wordingOf(result: string) {
  switch (result) {
    case 'answered':
      return ['通话时长 {duration}', '通话时长 {duration}'] as const
    case 'missed':
      return ['无人接听', '未接来电'] as const
    case 'rejected':
      return ['对方已拒绝', '已拒接'] as const
    case 'canceled':
      return ['已取消', '已取消'] as const
    case 'busy':
      return ['对方忙线未接通', '对方忙线未接通'] as const
    case 'answered_elsewhere':
      return ['已在其他设备接听', '已在其他设备接听'] as const
    case 'failed':
      return ['呼叫失败', '未接通'] as const
    default:
      return ['未接通', '未接通'] as const
  }
}

/** By the key of its text. Whatever could have been a talk and was none is an alert. */
export function projectCallRecord({ result, fromMe, durationMs = 0 }: CallRecordView) {
  const [outgoing, incoming] = wordingOf(result)
  return {
    key: fromMe ? outgoing : incoming,
    alert: result === 'rejected' || (result === 'missed' && !fromMe),
    duration: result === 'answered' ? formatVideoTime(Math.round(durationMs / 1000)) : undefined,
  }
}

/** In one line, as in the list of conversations. */
export function callRecordSummary(
  record: CallRecordView & { readonly mediaType: 'audio' | 'video' },
): string {
  const { key, duration = '' } = projectCallRecord(record)
  const media = record.mediaType === 'video' ? '视频通话' : '语音通话'
  return `${media} · ${key.replace('{duration}', duration)}`
}
