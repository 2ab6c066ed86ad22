/*
 * Tells in a modal how the making of a group stands. The status is its only source: a retry that
 * brings it back to `creating` also takes the buttons away again. The modal keeps no state of its
 * own and leaves both ways out of a failure to the caller.
 */
import { shellAsset } from '@quorl/ui-shared/assets'
import { PrimaryButton } from '@quorl/ui-shared/components'
import { languageOf, type UiLocale } from '@quorl/ui-shared/i18n'
import { R } from '@quorl/ui-shared/theme'
import { DesktopModal, Picture, waitingText } from '../../product-ui/index.ts'
import type { GroupCreateText } from '../group-create-text.ts'
import './group-create-feedback.css'

interface GroupCreateFeedbackProps {
  status: 'creating' | 'create-failed'
  labels: Pick<GroupCreateText, 'createFailed' | 'creating' | 'leave' | 'retry'>
  locale: UiLocale
  onRetry: () => void
  onReturn: () => void
}

/** What becomes of a group that is being made. It can only be left once that has failed. */
export function GroupCreateFeedback({
  status,
  labels,
  locale,
  onRetry,
  onReturn,
}: GroupCreateFeedbackProps) {
  // Text, picture, `aria-busy` and buttons all hang on this one value, so they can't contradict
  // each other. With `creating` it is false: the modal is busy, has no buttons, and a cancel goes
  // nowhere.
  const hasFailed = status === 'create-failed'
  const message = hasFailed ? labels.createFailed : labels.creating
  return (
    <DesktopModal
      className="group-create-feedback"
      initialFocus=".feedback"
      fallbackFocus="[data-testid=conversations-create]"
      insetBackdrop
      aria-label={message}
      aria-busy={!hasFailed}
      {...languageOf(locale)}
      onCancel={() => hasFailed && onReturn()}
    >
      <div className="feedback" tabIndex={-1}>
        <Picture {...shellAsset(hasFailed ? 'groupCreateFailed' : 'groupCreating')} />
        <p role="status">{waitingText(message)}</p>
        {hasFailed && (
          <>
            <PrimaryButton
              label={labels.retry}
              height={44}
              radius={R.md}
              fontSize={15}
              onPress={onRetry}
            />
            <button type="button" onClick={onReturn}>
              {labels.leave}
            </button>
          </>
        )}
      </div>
    </DesktopModal>
  )
}
