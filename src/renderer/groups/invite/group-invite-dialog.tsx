/*
 * Renders the invitation as one dialog at a time, chosen from the snapshot that the control
 * receives. Buttons send commands and change nothing themselves; the next snapshot decides what is
 * shown, so a step such as regenerating or forwarding replaces the main dialog and gives it back
 * when its status returns to rest. The main dialog shows the group, its QR code and, for those who
 * may manage it, the link's validity and renewal.
 */
import { shellAsset } from '@quorl/ui-shared/assets'
import { AppText } from '@quorl/ui-shared/components'
import type { UiLocale } from '@quorl/ui-shared/i18n'
import { useLayoutEffect, useRef } from 'react'
import type { GroupInviteSnapshot, InviteLinkView } from '../../../bridge/groups/index.ts'
import { ChatForwardDialog } from '../../forward/index.ts'
import {
  DesktopConfirmDialog,
  DesktopDialog,
  DialogToast,
  drawQr,
  Picture,
  waitingText,
} from '../../product-ui/index.ts'
import { latest, useStore } from '../../state/index.ts'
import { GroupFace } from './group-face.tsx'
import type { GroupInvite } from './group-invite.ts'
import type { GroupInviteText } from './group-invite-text.ts'
import { ExpiryDialog } from './invite-expiry-dialog.tsx'
import './group-invite-dialog.css'

interface GroupInviteDialogProps {
  control: GroupInvite
  labels: GroupInviteText
  locale: UiLocale
  onClose: () => void
}

/** Where the user came from. */
const INVITE_ROW = '[data-group-info-row=invite]'

/** The one dialog that the invitation is at. */
export function GroupInviteDialog({ control, labels, locale, onClose }: GroupInviteDialogProps) {
  // Nothing is rendered before the first snapshot, since no dialog can be chosen without it.
  const { data } = useStore(control.view)
  if (!data) return null
  const { regenerate, expiryEditor, forward } = data
  const texts = { labels, locale }
  // The order of these checks is the precedence: confirming a new link comes before the expiry
  // editor, and that before forwarding. The main dialog is what remains when all three are at
  // rest.
  if (regenerate.status !== 'idle') {
    return (
      <DesktopConfirmDialog
        variant="regular"
        testId="group-invite-regenerate"
        title={labels.regenerateTitle}
        description={labels.regenerateBody}
        closeLabel={labels.close}
        cancelLabel={labels.cancel}
        confirmLabel={labels.regenerateConfirm}
        initialFocus=".confirm-dialog-text"
        returnFocus={INVITE_ROW}
        locale={locale}
        busy={regenerate.status === 'running'}
        onConfirm={() => control.send({ action: 'confirm-regenerate' })}
        onCancel={() => control.send({ action: 'cancel-regenerate' })}
      />
    )
  }
  if (expiryEditor.status !== 'closed') {
    return <ExpiryDialog {...texts} control={control} editor={expiryEditor} />
  }
  // The control itself serves as `thread`, which is why it offers `targets` beside its commands.
  if (forward.status !== 'closed') {
    return (
      <ChatForwardDialog
        forward={forward}
        thread={control}
        locale={locale}
        returnFocus={INVITE_ROW}
        run={control.send}
      />
    )
  }
  // `onClose` goes only to this dialog. Cancelling one of the steps above leads back here and does
  // not end the invitation.
  return <InviteDialog {...texts} control={control} data={data} onClose={onClose} />
}

interface InviteDialogProps extends GroupInviteDialogProps {
  data: GroupInviteSnapshot
}

/**
 * A privacy group never shows its count, even if one is known. For others the line is left out
 * until there is a number; the check is for undefined, so a count of 0 would still be written.
 */
function subtitleOf({ kind, memberCount }: GroupInviteSnapshot, labels: GroupInviteText) {
  if (kind === 'privacy') return labels.privacy
  const count = memberCount && latest(memberCount)
  return count === undefined ? undefined : labels.memberCount(count)
}

/**
 * Both early returns are needed for the type as well: only the remaining status carries an
 * `expiry`. A link with an end gives its date and time, a permanent one the fixed word.
 */
function validityOf(link: InviteLinkView, labels: GroupInviteText): string {
  if (link.status === 'expired') return labels.expired
  if (link.status === 'not-on-this-device') return labels.unavailable
  const { expiry } = link
  return expiry.kind === 'permanent' ? labels.permanent : labels.expiresAt(expiry.expiresAt)
}

function InviteDialog({ control, data, labels, locale, onClose }: InviteDialogProps) {
  const { kind, name, avatarUrl, canManage, saveQr } = data
  // May be undefined while nothing is known of the link. Saving and forwarding need an active one,
  // so both stay disabled until then, and also for an expired link or one that this device does
  // not have.
  const link = latest(data.link)
  const isActive = link?.status === 'active'
  /** Nothing else can be done with the link while the user looks for a place. */
  const isSaving = saveQr.status === 'saving'

  return (
    <DesktopDialog
      className="group-invite"
      testId="group-invite"
      title={labels.title}
      closeLabel={labels.close}
      locale={locale}
      initialFocus=".group-invite-body"
      returnFocus={INVITE_ROW}
      secondary={{
        label: labels.saveQr,
        disabled: !isActive || isSaving,
        onPress: () => control.send({ action: 'save-qr' }),
      }}
      primary={{
        label: labels.forward,
        disabled: !isActive || isSaving,
        onPress: () => control.send({ action: 'begin-forward' }),
      }}
      onClose={onClose}
    >
      <div className="group-invite-body" tabIndex={-1}>
        {link?.status === 'expired' ? (
          <div className="group-invite-expired">
            <InviteQr value={`quorl-invite-unavailable:${name}`} />
            <AppText as="p" dir="auto" numberOfLines={2}>
              {name}
            </AppText>
            <mark>{labels.invalid}</mark>
          </div>
        ) : (
          <>
            <GroupFace
              size={48}
              kind={kind}
              url={avatarUrl}
              name={name}
              subtitle={subtitleOf(data, labels)}
            />
            <div className="group-invite-code">
              <InviteCode
                link={data.link}
                labels={labels}
                onRetry={() => control.send({ action: 'refresh' })}
              />
            </div>
          </>
        )}
        {canManage && (
          <InviteManagement control={control} link={link} labels={labels} disabled={isSaving} />
        )}
      </div>
      <DialogToast toasts={control.toasts} locale={locale} />
    </DesktopDialog>
  )
}

interface InviteCodeProps {
  link: GroupInviteSnapshot['link']
  labels: GroupInviteText
  onRetry: () => void
}

/** The code, or why there is none. */
function InviteCode({ link, labels, onRetry }: InviteCodeProps) {
  // The value is asked for before the status, so a link that is known stays visible during a
  // reload. An expired one does not get here from `InviteDialog`, which leaves `noLink` for a link
  // that is not on this device. With no value and no loading under way, the only thing left is to
  // try again.
  const value = latest(link)
  if (value?.status === 'active') return <InviteQr value={value.qrPayload} label={labels.title} />
  if (value) return <p role="status">{labels.noLink}</p>
  if (link.status === 'loading') return <p role="status">{waitingText(labels.loading)}</p>
  return (
    <button type="button" onClick={onRetry}>
      {labels.retry}
    </button>
  )
}

/**
 * The side in CSS pixels, before the screen's scale is applied.
 */
const QR_SIZE = 192

/** Without a label it only decorates. */
function InviteQr({ value, label }: { value: string; label?: string }) {
  const canvas = useRef<HTMLCanvasElement>(null)

  // Runs before the browser paints, so that the dialog does not appear with an empty canvas first.
  useLayoutEffect(() => {
    // The ref is null only while no canvas is mounted; there is nothing to draw on then.
    if (!canvas.current) return
    try {
      // Drawn in device pixels to stay sharp: at a ratio of 1.5 the side is 192 × 1.5 = 288.
      // Rounding keeps it whole for ratios such as 1.1, where 211.2 becomes 211.
      drawQr(canvas.current, value, Math.round(QR_SIZE * devicePixelRatio), 'M')
    } catch {
      // A payload that cannot be drawn must not take the dialog down with it. The log has a fixed
      // code and not the value, because that is the invitation itself.
      console.warn('[group-invite] qr_render_failed', { code: 'ERR_GROUP_INVITE_QR_RENDER' })
    }
  }, [value])

  return (
    <canvas
      ref={canvas}
      className="group-invite-qr"
      {...(label ? { role: 'img', 'aria-label': label } : { 'aria-hidden': true })}
    />
  )
}

/**
 * `link` is missing until it is known; `disabled` is set while the QR code is being saved.
 */
interface InviteManagementProps {
  control: GroupInvite
  link?: InviteLinkView
  labels: GroupInviteText
  disabled: boolean
}

/** What only the owner does with the link. */
function InviteManagement({ control, link, labels, disabled }: InviteManagementProps) {
  // Made once for both forms below: a button when the validity can be changed, plain text when it
  // cannot. The `bdi` keeps a date from being reordered in a right-to-left text.
  const row = (
    <>
      <span>{labels.expiry}</span>
      <span>
        <bdi>{link && validityOf(link, labels)}</bdi>
      </span>
    </>
  )
  // Only an active link has an expiry to edit. A new link can also be asked for when the present
  // one is expired or not on this device, but not before its state is known.
  return (
    <div className="group-invite-management">
      {link?.status === 'active' ? (
        <button
          type="button"
          disabled={disabled}
          onClick={() => control.send({ action: 'open-expiry' })}
        >
          {row}
          <Picture {...shellAsset('groupEditChevron')} />
        </button>
      ) : (
        link && <p>{row}</p>
      )}
      <button
        type="button"
        disabled={!link || disabled}
        onClick={() => control.send({ action: 'request-regenerate' })}
      >
        {labels.regenerate}
      </button>
    </div>
  )
}
