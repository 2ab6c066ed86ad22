/*
 * Shows the requests to join a group as a list, with buttons to approve or reject each one or all
 * at once. What is shown and locked comes from the view of `JoinRequests`, and presses go back to
 * it. The one thing kept here is where the focus was, so that the keyboard can go on with the next
 * row when a decided one vanishes. For this the buttons carry their row's id and action as data
 * attributes, which `useNextRowFocus` reads from the DOM.
 */
import { shellAsset } from '@quorl/ui-shared/assets'
import { createTimeFormatters } from '@quorl/ui-shared/formatters'
import { fill, text, type UiLocale } from '@quorl/ui-shared/i18n'
import { useLayoutEffect, useMemo, useRef } from 'react'
import type { JoinRequestRow } from '../../../bridge/groups/index.ts'
import {
  DesktopDialog,
  DialogToast,
  IconButton,
  Picture,
  ProfileAvatar,
  waitingText,
} from '../../product-ui/index.ts'
import { latest, useStore } from '../../state/index.ts'
import type { JoinRequests } from './join-requests.ts'
import { type MembersText, membersText } from './members-text.ts'
import './join-requests-dialog.css'

/**
 * The action serves as the key of the label, as the decision that is sent and as the
 * `data-action`.
 */
const rowActions = [
  { action: 'approve', icon: 'groupRequestApprove' },
  { action: 'reject', icon: 'groupRequestReject' },
] as const

interface GroupJoinRequestsDialogProps {
  control: JoinRequests
  locale: UiLocale
  /** What has the focus afterwards, if its former place is gone. */
  returnFocus?: string
}

/** Where the owner decides who may join. It is there while `control` says that it is open. */
export function GroupJoinRequestsDialog(props: GroupJoinRequestsDialogProps) {
  const { isOpen } = useStore(props.control.view)
  // A component of its own, so that its hooks and the remembered focus start afresh each time it
  // opens.
  return isOpen && <OpenDialog {...props} />
}

function OpenDialog({ control, locale, returnFocus }: GroupJoinRequestsDialogProps) {
  const { requests, pending, isBatchPending } = useStore(control.view)
  const labels = useMemo(() => membersText(locale), [locale])
  const list = useRef<HTMLUListElement>(null)
  // Rows can be there although the status isn't `ready`; they are then shown but locked.
  const rows = latest(requests) ?? []
  const isLocked = requests.status !== 'ready' || isBatchPending
  // A single decision under way locks the batch, while the other rows stay free.
  const cannotDecideAll = isLocked || pending.size > 0
  useNextRowFocus(list, rows)

  const status = () => {
    // Comes before the test for rows, so that a failed load can be retried even with older rows on
    // show.
    if (requests.status === 'failed') {
      return (
        <button type="button" className="search-retry" onClick={control.refresh}>
          {labels.loadFailed}
        </button>
      )
    }
    if (rows.length > 0) return null
    if (requests.status === 'loading') return <p role="status">{waitingText(labels.loading)}</p>
    return (
      <div role="status">
        <Picture {...shellAsset('groupRequestsEmpty')} width={260} height={260} />
        <p>{labels.noRequests}</p>
      </div>
    )
  }

  return (
    <DesktopDialog
      className="join-requests"
      testId="group-requests"
      title={labels.requests}
      bold
      closeLabel={labels.close}
      locale={locale}
      initialFocus=".join-requests ul"
      returnFocus={returnFocus}
      {...(rows.length > 0 && {
        secondary: {
          label: labels.rejectAll,
          disabled: cannotDecideAll,
          onPress: () => control.decideAll('reject-all'),
        },
        primary: {
          label: labels.approveAll,
          disabled: cannotDecideAll,
          onPress: () => control.decideAll('approve-all'),
        },
      })}
      onClose={control.closeDialog}
    >
      {status()}
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keys that scroll work here */}
      <ul ref={list} tabIndex={0} aria-label={labels.requests} aria-busy={isLocked}>
        {rows.map((row) => (
          <RequestRow
            key={row.id}
            row={row}
            labels={labels}
            locale={locale}
            disabled={isLocked || pending.has(row.id)}
            onDecide={control.decide}
          />
        ))}
      </ul>
      <DialogToast toasts={control.toasts} locale={locale} />
    </DesktopDialog>
  )
}

/** When the row goes that the user has decided on, the next one takes its place under their hands. */
function useNextRowFocus(
  list: { readonly current: HTMLElement | null },
  rows: readonly JoinRequestRow[],
): void {
  // `index` counts from 0 among the buttons of the same action. Without an `id` there is no row to
  // follow.
  const last = useRef<{ id?: string; action?: string; index: number }>(undefined)

  useLayoutEffect(() => {
    const area = list.current
    if (!area) return
    const remember = ({ target }: FocusEvent) => {
      if (target === area) return // another press on a button that is disabled by now
      const { request: id, action } = (target as HTMLElement).dataset
      // Disabled ones count too, which keeps the index equal to the row's position.
      const buttons = [...area.querySelectorAll(`[data-action="${action}"]`)]
      last.current = id ? { id, action, index: buttons.indexOf(target as Element) } : undefined
    }
    // Listens on the whole dialog: when the user moves on to the close button, its missing
    // `data-request` clears the memory, and a vanishing row no longer pulls the focus away from
    // there.
    const dialog = area.closest('dialog')
    dialog?.addEventListener('focusin', remember)
    return () => dialog?.removeEventListener('focusin', remember)
  }, [list])

  // A layout effect, so that the focus moves before the browser paints the shorter list.
  useLayoutEffect(() => {
    const { id, action, index } = last.current ?? { index: 0 }
    if (!id || rows.some((row) => row.id === id)) return
    // Cleared before `focus()`, whose `focusin` remembers the new button. Clearing it afterwards
    // would wipe that.
    last.current = undefined
    const buttons = list.current?.querySelectorAll<HTMLElement>(`[data-action="${action}"]:enabled`)
    // If the middle one of three rows goes, index 1 is now the former third. If the last goes,
    // index 2 is capped to 1. With no button left the index is -1, nothing is found, and the close
    // button gets the focus.
    const next = buttons?.[Math.min(index, buttons.length - 1)]
    const close = list.current?.closest('dialog')?.querySelector<HTMLElement>('header button')
    ;(next ?? close)?.focus()
  }, [list, rows])
}

interface RequestRowProps {
  row: JoinRequestRow
  labels: MembersText
  locale: UiLocale
  disabled: boolean
  onDecide: JoinRequests['decide']
}

function RequestRow({ row, labels, locale, disabled, onDecide }: RequestRowProps) {
  const { id, name, avatarUrl, appliedAt, message = '' } = row
  const { formatDaySeparator, formatClockTime } = createTimeFormatters(
    (key, values = {}) => fill(text(locale, key), values),
    Date.now,
  )
  // A message of blanks alone and a time of 0 are left out.
  return (
    <li>
      <ProfileAvatar url={avatarUrl} size={40} />
      <div className="request-text">
        <bdi title={name} data-lines="one">
          {name}
        </bdi>
        {message.trim() && (
          <p title={message} data-lines="one" dir="auto">
            {message}
          </p>
        )}
        {appliedAt > 0 && (
          <time dateTime={new Date(appliedAt).toISOString()}>
            {formatDaySeparator(appliedAt)} {formatClockTime(appliedAt)}
          </time>
        )}
      </div>
      {rowActions.map(({ action, icon }) => (
        <IconButton
          key={action}
          label={labels[action](name)}
          icon={shellAsset(icon)}
          data-request={id}
          data-action={action}
          disabled={disabled}
          onClick={() => onDecide(id, action)}
        />
      ))}
    </li>
  )
}
