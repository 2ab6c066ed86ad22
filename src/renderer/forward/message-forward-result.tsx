import type { UiLocale } from '@quorl/ui-shared/i18n'
import type { ForwardTarget } from '../../bridge/chat/index.ts'
import { type ForwardItems, projectForwardResult } from './forward-result.ts'
import type { ForwardLabels } from './forward-text.ts'
import {
  MessageForwardAvatar,
  MessageForwardButtons,
  MessageForwardModal,
} from './message-forward-modal.tsx'
import './message-forward-result.css'

interface MessageForwardResultProps {
  batchId: string
  items: ForwardItems
  targets: ReadonlyMap<string, ForwardTarget>
  retrying: boolean
  labels: ForwardLabels['result']
  locale: UiLocale
  returnFocus?: string
  onClose: () => void
  onRetry: (batchId: string) => void
}

/** Who did not get everything. */
export function MessageForwardResult({
  batchId,
  items,
  targets,
  retrying,
  labels,
  locale,
  returnFocus,
  onClose,
  onRetry,
}: MessageForwardResultProps) {
  const { succeeded, failed, rows } = projectForwardResult(items)
  return (
    <MessageForwardModal
      kind="result"
      title={labels.title}
      closeLabel={labels.close}
      locale={locale}
      returnFocus={returnFocus}
      onClose={onClose}
      footer={
        <MessageForwardButtons
          secondary={labels.close}
          primary={retrying ? labels.sending : labels.retry}
          disabled={retrying || failed === 0}
          onSecondary={onClose}
          onPrimary={() => onRetry(batchId)}
        />
      }
    >
      <div className="forward-result" aria-busy={retrying}>
        <p role="status">{retrying ? labels.sending : labels.summary(succeeded, failed)}</p>
        <ul>
          {rows.map(({ targetId, status }) => {
            const target = targets.get(targetId)
            return (
              <li key={targetId} className="forward-row">
                <MessageForwardAvatar target={target} />
                <bdi data-lines="one">{target?.name ?? labels.chat}</bdi>
                <span data-failed={status === 'failed'}>
                  {status === 'failed' ? labels.failed : labels.sending}
                </span>
              </li>
            )
          })}
        </ul>
      </div>
    </MessageForwardModal>
  )
}
