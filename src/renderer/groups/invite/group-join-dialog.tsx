/*
 * Draws the states of a join flow as one of two dialogs. An invalid invitation or a full group
 * gets a plain notice, and every other phase shares a dialog with the group's preview, a message
 * to the owner where one has to apply, and a footer that fits the phase. State comes in through
 * the control's view and goes out as calls to `submit`, `retry` and `write`; only the text being
 * typed is kept here.
 */
import { AppText, AppTextInput } from '@quorl/ui-shared/components'
import type { UiLocale } from '@quorl/ui-shared/i18n'
import { type KeyboardEvent, useState } from 'react'
import {
  GROUP_JOIN_MESSAGE_MAX_LENGTH,
  type GroupJoinPreview,
  type GroupJoinState,
} from '../../../bridge/groups/index.ts'
import { DesktopDialog, DialogToast, isEnter, waitingText } from '../../product-ui/index.ts'
import { useStore } from '../../state/index.ts'
import { GroupFace } from './group-face.tsx'
import type { GroupJoin } from './group-join.ts'
import type { GroupJoinText } from './group-join-text.ts'
import './group-join-dialog.css'

interface GroupJoinDialogProps {
  control: GroupJoin
  labels: GroupJoinText
  locale: UiLocale
  /** Selects the card, for when what had the focus is gone. */
  returnFocus: string
  onClose: () => void
}

/**
 * Stands in until the flow has delivered its first state, so that the code below always has a
 * phase to go by.
 */
const LOADING: GroupJoinState = { phase: 'loading' }

/** Leads into a group that somebody has invited the user to. */
export function GroupJoinDialog({ control, ...texts }: GroupJoinDialogProps) {
  const { data: state = LOADING } = useStore(control.view)
  const { labels, locale, returnFocus, onClose } = texts
  // Shared by both dialogs. They carry different keys, so React mounts a new one when the preview
  // gives way to a notice, instead of changing the old one in place.
  const shell = {
    closeLabel: labels.close,
    locale,
    initialFocus: '.group-join-body',
    returnFocus,
    className: 'group-join',
    testId: 'group-join',
    onClose,
  }
  if (state.phase === 'invalid' || state.phase === 'full') {
    const isFull = state.phase === 'full'
    return (
      <DesktopDialog
        {...shell}
        key="notice"
        title={isFull ? labels.fullTitle : labels.invalidTitle}
        secondary={{ label: labels.close, onPress: onClose }}
      >
        <div className="group-join-body" tabIndex={-1}>
          <AppText as="p">{isFull ? labels.fullBody : labels.invalidBody}</AppText>
        </div>
      </DesktopDialog>
    )
  }

  // Not every phase carries a preview. A failure without one happened while loading, and the body
  // offers a retry; a failure with one happened later, and the footer's button repeats it.
  const preview = 'preview' in state ? state.preview : undefined
  const isBusy = state.phase === 'submitting'
  // Once the application is submitted there is nothing left to cancel, so only the way back
  // remains. Before that, the main button waits for a preview, and both buttons rest while a
  // request runs.
  const footer =
    state.phase === 'submitted'
      ? { primary: { label: labels.back, onPress: onClose } }
      : {
          secondary: { label: labels.cancel, disabled: isBusy, onPress: onClose },
          primary: {
            label: actionLabel(state, preview, labels),
            disabled: isBusy || !preview,
            onPress: control.submit,
          },
        }
  return (
    <DesktopDialog {...shell} {...footer} key="preview" title={labels.title} busy={isBusy}>
      <div className="group-join-body" tabIndex={-1}>
        {preview ? (
          <>
            <GroupFace
              size={64}
              kind={preview.kind}
              url={preview.avatarUrl}
              name={preview.name}
              subtitle={subtitleOf(preview, labels)}
            />
            {state.phase === 'submitted' && <p role="status">{labels.submitted}</p>}
            {state.phase !== 'submitted' && preview.mode === 'apply' && (
              <JoinMessage control={control} state={state} labels={labels} />
            )}
          </>
        ) : state.phase === 'failed' ? (
          <button type="button" className="group-join-retry" onClick={control.retry}>
            {labels.loadRetry}
          </button>
        ) : (
          <p role="status">{waitingText(labels.loading)}</p>
        )}
      </div>
      <DialogToast toasts={control.toasts} locale={locale} />
    </DesktopDialog>
  )
}

function actionLabel(
  { phase }: GroupJoinState,
  preview: GroupJoinPreview | undefined,
  labels: GroupJoinText,
): string {
  // The order matters: a failed application reads as a retry, not as applying. Without a preview a
  // failure falls through to the label for joining, on a button that is disabled then.
  if (phase === 'failed' && preview) return labels.retry
  if (preview?.mode === 'apply') return labels.apply
  // Only joining directly has its own words for the wait. An application keeps its label while
  // submitting, because the line above has already returned.
  return phase === 'submitting' ? labels.joining : labels.join
}

/**
 * The count is wrapped in an object, so a `value` of 0 is still shown, and only a missing count
 * leaves the subtitle out.
 */
const subtitleOf = ({ kind, memberCount }: GroupJoinPreview, labels: GroupJoinText) =>
  kind === 'privacy' ? labels.privacy : memberCount && labels.memberCount(memberCount.value)

interface JoinMessageProps {
  control: GroupJoin
  state: GroupJoinState
  labels: GroupJoinText
}

/** What the owner reads beside the application. */
function JoinMessage({ control, state, labels }: JoinMessageProps) {
  // The state's message is read on mounting only. Later states do not overwrite what the user has
  // typed, so the text survives a failure and its retry.
  const [text, setText] = useState('message' in state ? state.message : '')

  // Works even while the field is read-only. `submit` looks at the phase itself: it sends nothing
  // during a request, and a retry after a failure.
  function press(event: KeyboardEvent): void {
    if (isEnter(event)) control.submit()
  }

  return (
    <div className="group-join-message">
      <AppTextInput
        dir="auto"
        value={text}
        placeholder={labels.messagePlaceholder}
        aria-label={labels.messagePlaceholder}
        maxLength={GROUP_JOIN_MESSAGE_MAX_LENGTH}
        autoComplete="off"
        spellCheck={false}
        readOnly={state.phase !== 'preview'}
        onKeyDown={press}
        onChangeText={(next) => {
          // The field has to show each change at once, even one that `write` holds back for being
          // too long. Both the limit and the counter go by `length`, which counts UTF-16 units.
          setText(next)
          control.write(next)
        }}
      />
      <bdo dir="ltr">{labels.messageCount(text.length)}</bdo>
    </div>
  )
}
