/*
 * Draws a call record as an icon, a title and a line with the medium and the time;
 * projectCallRecord decides which title applies and whether it is an alert.
 */
import { type ShellAssetName, shellAsset } from '@quorl/ui-shared/assets'
import { projectCallRecord } from '../../bridge/calls/index.ts'
import { type BubbleProps, formatBubbleTime, t } from '../chat/index.ts'
import { Picture } from '../product-ui/index.ts'
import './message-call-record-bubble.css'

/**
 * The order matters: the alert flag is turned into the index, so false takes the first name and
 * true the second. A missed order would swap the icons without a type error.
 */
const ICONS = {
  audio: ['callCardPhone', 'callCardPhoneAlert'],
  video: ['callCardVideo', 'callCardVideoAlert'],
} as const satisfies Record<string, readonly ShellAssetName[]>

/** How a call ended, by what media and when. */
export function MessageCallRecordBubble({ message }: BubbleProps<'call'>) {
  const { body, fromMe, timestamp } = message
  const { mediaType } = body
  // The side that sent the message is spread in last and wins over a field of that name in the
  // body. A record without a duration gives an empty string to the title.
  const { key, alert, duration = '' } = projectCallRecord({ ...body, fromMe })
  return (
    <div className="call-record" data-alert={alert}>
      <span className="call-record-icon">
        <Picture {...shellAsset(ICONS[mediaType][Number(alert)])} />
      </span>
      <span>
        <span className="call-record-title">{t(key, { duration })}</span>
        <small>
          {t(mediaType === 'video' ? '视频通话' : '语音通话')} · {formatBubbleTime(timestamp)}
        </small>
      </span>
    </div>
  )
}
