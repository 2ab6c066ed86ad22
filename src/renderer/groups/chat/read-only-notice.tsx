/*
 * Shows why writing is refused, in the words of refusalText. A lock is added for 'muted' alone,
 * and data-passing marks 'unavailable' for the styles. Callers must have a refusal, since null
 * isn't accepted.
 */
import { shellAsset } from '@quorl/ui-shared/assets'
import { Picture, waitingText } from '../../product-ui/index.ts'
import { type readOnlyReason, refusalText } from './group-writing.ts'
import './read-only-notice.css'

/** Stands where messages are written, for whoever can't write there. */
export function ReadOnlyNotice({
  refusal,
}: {
  refusal: NonNullable<ReturnType<typeof readOnlyReason>>
}) {
  const { reason } = refusal
  return (
    <div className="read-only-notice">
      <p role="status" data-passing={reason === 'unavailable'}>
        {reason === 'muted' && <Picture {...shellAsset('groupMuteLock')} />}
        <span>{waitingText(refusalText(refusal))}</span>
      </p>
    </div>
  )
}
