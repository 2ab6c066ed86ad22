/*
 * Lets a group's owner choose how long an invite link holds, by dragging, by keys or by named
 * ticks. The draft lives in the editor state and not in the slider: each gesture becomes a choice,
 * goes to the control, and shows once a new draft comes back as a prop. Days and places on the
 * track are converted by `invite-expiry.ts`, where 0 days stand for a link without an end. While a
 * save runs, nothing can be chosen or cancelled.
 */
import type { UiLocale } from '@quorl/ui-shared/i18n'
import { type CSSProperties, type KeyboardEvent, type PointerEvent, useRef } from 'react'
import {
  GROUP_INVITE_MAX_DAYS,
  type InviteExpiryChoice,
  type InviteExpiryEditor,
} from '../../../bridge/groups/index.ts'
import { DesktopDialog, DialogToast } from '../../product-ui/index.ts'
import type { GroupInvite } from './group-invite.ts'
import type { GroupInviteText } from './group-invite-text.ts'
import {
  choiceDays,
  choiceFraction,
  daysChoice,
  fractionChoice,
  INVITE_EXPIRY_TICKS,
  previewExpiresAt,
  stepChoice,
} from './invite-expiry.ts'
import './invite-expiry-dialog.css'

interface InviteExpiryDialogProps {
  control: GroupInvite
  /**
   * A closed editor has no draft to show, so the caller has to rule that out before rendering.
   */
  editor: Exclude<InviteExpiryEditor, { status: 'closed' }>
  labels: GroupInviteText
  locale: UiLocale
}

/** Where its owner decides how long a link holds. */
export function ExpiryDialog({ control, editor, labels, locale }: InviteExpiryDialogProps) {
  const { current, draft } = editor
  const isSaving = editor.status === 'saving'
  // The clock is read on each rendering. If the draft has as many days as the current setting, the
  // present end is shown instead of one counted from now.
  const dueAt = previewExpiresAt(current, draft, control.now())
  const cancel = () => control.send({ action: 'cancel-expiry' })

  return (
    <DesktopDialog
      className="invite-expiry"
      testId="group-invite-expiry"
      title={labels.expiry}
      closeLabel={labels.close}
      locale={locale}
      initialFocus="[role=slider]"
      returnFocus="[data-group-info-row=invite]"
      busy={isSaving}
      secondary={{ label: labels.cancel, disabled: isSaving, onPress: cancel }}
      primary={{ label: labels.save, disabled: isSaving, onPress: control.saveExpiry }}
      onClose={cancel}
    >
      <div className="invite-expiry-body">
        <ExpirySlider draft={draft} labels={labels} disabled={isSaving} onChoose={control.choose} />
        <p>
          <span>{labels.due}</span>
          <bdi>{dueAt === undefined ? labels.never : labels.dateTime(dueAt)}</bdi>
        </p>
      </div>
      <DialogToast toasts={control.toasts} locale={locale} />
    </DesktopDialog>
  )
}

interface ExpirySliderProps {
  draft: InviteExpiryChoice
  labels: GroupInviteText
  disabled: boolean
  onChoose: (choice: InviteExpiryChoice) => void
}

/** Its places are fractions of the track, from where lines begin. */
const at = (fraction: number) => ({ '--at': fraction }) as CSSProperties

/**
 * Asks the computed style, so that a direction inherited from any ancestor counts.
 */
const isRightToLeft = (element: Element) => getComputedStyle(element).direction === 'rtl'

/** What a key makes of the draft, if it means anything here. */
function keyChoice(key: string, draft: InviteExpiryChoice, isMirrored: boolean) {
  // Only the horizontal arrows swap sides. Up is still forward and down is still back in either
  // direction.
  const [forward, back] = isMirrored ? ['ArrowLeft', 'ArrowRight'] : ['ArrowRight', 'ArrowLeft']
  if (key === 'Home') return daysChoice(1)
  // Zero days, the link without an end, lie beyond the last day. From 30 days a step forward gets
  // there as well.
  if (key === 'End') return daysChoice(0)
  if (key === forward || key === 'ArrowUp') return stepChoice(draft, 1)
  if (key === back || key === 'ArrowDown') return stepChoice(draft, -1)
}

function ExpirySlider({ draft, labels, disabled, onChoose }: ExpirySliderProps) {
  const track = useRef<HTMLDivElement>(null)
  // Zero for a link without an end. Assistive technology is told one more than the last day
  // instead, 31 for a maximum of 30, so that the value keeps rising along the track.
  const days = choiceDays(draft)
  const fraction = choiceFraction(draft)
  const label = days === 0 ? labels.permanent : labels.days(days)

  function chooseAt({ clientX }: PointerEvent): void {
    // Checked here as well as on pressing, because a save may begin while a drag is under way.
    if (!track.current || disabled) return
    const { left, width } = track.current.getBoundingClientRect()
    // A track without width would make the division below yield no usable place.
    if (width === 0) return
    // May fall outside 0 to 1 when the pointer leaves the track; `fractionChoice` takes care of
    // that. On a track from 100 that is 400 wide, a pointer at 180 gives 0.2, which is 2 days, or
    // mirrored 0.8, which is 30.
    const place = (clientX - left) / width
    onChoose(fractionChoice(isRightToLeft(track.current) ? 1 - place : place))
  }

  function press(event: KeyboardEvent): void {
    const choice = keyChoice(event.key, draft, isRightToLeft(event.currentTarget))
    if (!choice) return
    // Keys that the slider knows are kept from scrolling the page, even while it is disabled.
    // Others, such as Tab, have returned above and keep their usual effect.
    event.preventDefault()
    if (!disabled) onChoose(choice)
  }

  return (
    <div className="expiry-slider">
      <output className="expiry-label" style={at(fraction)}>
        {label}
      </output>
      <div
        className="expiry-surface"
        onPointerDown={(event) => {
          if (event.button !== 0 || disabled) return
          // From here on moves arrive at this element even when the pointer is outside it. The
          // press itself already chooses, without waiting for a move.
          event.currentTarget.setPointerCapture(event.pointerId)
          chooseAt(event)
        }}
        onPointerMove={(event) => {
          // The capture doubles as the mark of a drag. The browser releases it when the button
          // goes up, so mere hovering chooses nothing.
          if (event.currentTarget.hasPointerCapture(event.pointerId)) chooseAt(event)
        }}
      >
        <div ref={track} className="expiry-track" style={at(fraction)}>
          {INVITE_EXPIRY_TICKS.map((tick) => (
            <i key={tick.days} data-passed={tick.fraction <= fraction} style={at(tick.fraction)} />
          ))}
          <div
            role="slider"
            tabIndex={0}
            aria-label={labels.expiry}
            aria-valuemin={1}
            aria-valuemax={GROUP_INVITE_MAX_DAYS + 1}
            aria-valuenow={days || GROUP_INVITE_MAX_DAYS + 1}
            aria-valuetext={label}
            aria-disabled={disabled}
            onKeyDown={press}
          />
        </div>
      </div>
      <div className="expiry-ticks">
        {INVITE_EXPIRY_TICKS.map((tick) => (
          <button
            key={tick.days}
            type="button"
            className="expiry-label"
            style={at(tick.fraction)}
            disabled={disabled}
            onClick={() => onChoose(daysChoice(tick.days))}
          >
            {tick.days === 0 ? labels.permanent : labels.anchor(tick.days)}
          </button>
        ))}
      </div>
    </div>
  )
}
