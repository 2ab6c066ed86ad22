/*
 * Draws the request that a `Toasts` store holds at the moment, and follows the store as it
 * changes. A dismissal goes back to the store, which has to drop the request for the toast to go.
 */
import type { UiLocale } from '@quorl/ui-shared/i18n'
import { useStore } from '../state/index.ts'
import { InFront } from './in-front.tsx'
import { Toast } from './toast.tsx'
import type { Toasts } from './toasts.ts'
import './dialog-toast.css'

interface DialogToastProps {
  toasts: Toasts
  locale: UiLocale
}

/** Near the top of the window, above the backdrop of a dialog. */
export function DialogToast({ toasts, locale }: DialogToastProps) {
  const { request } = useStore(toasts.view)
  // This element stays while there is no request; only what is in front comes and goes.
  return (
    <div className="dialog-toast">
      {request && (
        <InFront>
          <Toast request={request} locale={locale} onDismiss={toasts.dismiss} />
        </InFront>
      )}
    </div>
  )
}
