import type { UiLocale } from '@quorl/ui-shared/i18n'
import { useStore } from '../state/index.ts'
import { Toast } from './toast.tsx'
import type { Toasts } from './toasts.ts'
import './dialog-toast.css'

interface DialogToastProps {
  toasts: Toasts
  locale: UiLocale
}

/** Inside a dialog it shows above the backdrop, near the top of the window. */
export function DialogToast({ toasts, locale }: DialogToastProps) {
  const { request } = useStore(toasts.view)
  return (
    <div className="dialog-toast">
      {request && <Toast request={request} locale={locale} onDismiss={toasts.dismiss} />}
    </div>
  )
}
