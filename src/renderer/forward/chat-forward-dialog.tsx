/*
 * Translates what the user does in the forward dialog into commands for a thread. Submitting names
 * the targets, retrying names the batch, and closing names nothing. It keeps no state: progress
 * comes back as a new forward prop.
 */
import type { UiLocale } from '@quorl/ui-shared/i18n'
import type { ThreadCommand } from '../../bridge/chat/index.ts'
import { WORKSPACE_LOCALE } from '../product-ui/index.ts'
import type { ForwardState, TargetSource } from './forward-search.ts'
import { ForwardTargetsDialog } from './forward-targets-dialog.tsx'

interface ChatForwardDialogProps {
  forward: ForwardState
  thread: TargetSource
  /**
   * Asks for no more than these three commands, so a function that takes every thread command fits
   * as well.
   */
  run: (
    command: Extract<
      ThreadCommand,
      { action: 'submit-forward' | 'retry-forward' | 'close-forward' }
    >,
  ) => unknown
  locale?: UiLocale
  returnFocus?: string
}

/** For whatever takes the commands of a thread. */
export const ChatForwardDialog = ({
  forward,
  thread,
  run,
  locale = WORKSPACE_LOCALE,
  returnFocus,
}: ChatForwardDialogProps) => (
  <ForwardTargetsDialog
    forward={forward}
    thread={thread}
    locale={locale}
    returnFocus={returnFocus}
    onSubmit={(targetIds) => run({ action: 'submit-forward', targetIds })}
    onRetry={(batchId) => run({ action: 'retry-forward', batchId })}
    onClose={() => run({ action: 'close-forward' })}
  />
)
