/*
 * Confirms leaving or dissolving a group in a dialog. The outer component gets a control from
 * createGroupExit through useController and hands it down; the inner one reads status, pending and
 * failed from the control's view. Confirm and cancel go straight to the control, so no state of
 * the exit is kept here.
 */
import { localeTable, text, type UiLocale } from '@quorl/ui-shared/i18n'
import { DesktopConfirmDialog } from '../../product-ui/index.ts'
import { useController, useStore } from '../../state/index.ts'
import { createGroupExit, type GroupExit, type GroupExitPorts } from './group-exit.ts'

const groupExitText = localeTable('groupExitText')

interface WorkspaceGroupExitProps extends GroupExitPorts {
  locale: UiLocale
  /** What has the focus afterwards, if its former place is gone. */
  returnFocus?: string
}

/** Asks whether the user really wants to leave the group, or to dissolve it. */
export function WorkspaceGroupExit(props: WorkspaceGroupExitProps) {
  // While there is no control, nothing is drawn. The dialog is a component of its own so that its
  // useStore has a view to read from the first render.
  const control = useController(() => createGroupExit(props))
  return control && <ExitDialog {...props} control={control} />
}

function ExitDialog({
  control,
  kind,
  locale,
  returnFocus,
}: WorkspaceGroupExitProps & { control: GroupExit }) {
  const { status, pending, failed } = useStore(control.view)
  if (!status) return null
  const own = groupExitText[locale]
  // Every kind but 'dissolve' gets the words for leaving, and no detail line.
  const isEnd = kind === 'dissolve'
  return (
    <DesktopConfirmDialog
      variant="warning"
      testId="group-exit"
      title={isEnd ? own.dissolveTitle : own.leaveTitle}
      description={isEnd ? own.dissolveBody : own.leaveBody}
      detail={isEnd ? own.dissolveWarning : undefined}
      failure={failed ? text(locale, '操作失败') : undefined}
      confirmLabel={isEnd ? own.dissolve : own.leave}
      cancelLabel={text(locale, '取消')}
      closeLabel={text(locale, '关闭')}
      locale={locale}
      busy={pending || status === 'running'}
      returnFocus={returnFocus}
      insetBackdrop
      onConfirm={control.confirm}
      onCancel={control.cancel}
    />
  )
}
