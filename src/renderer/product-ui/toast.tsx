import { AppText } from '@quorl/ui-shared/components'
import { languageOf, type UiLocale } from '@quorl/ui-shared/i18n'
import { useEffect, useEffectEvent } from 'react'
import { WORKSPACE_LOCALE } from './workspace-locale.ts'
import './toast.css'

const SHOWN_MS = 2000

export interface ToastRequest {
  /** Another id is another message, which stays its full time. */
  id: number | string
  message: string
}

interface ToastProps {
  request: ToastRequest
  /** Its owner takes it away if it still holds that id. */
  onDismiss: (id: ToastRequest['id']) => void
  /** Of the message. */
  locale?: UiLocale
}

export function Toast({ request, onDismiss, locale = WORKSPACE_LOCALE }: ToastProps) {
  const { id, message } = request
  const dismiss = useEffectEvent(onDismiss)
  useEffect(() => {
    const timer = setTimeout(() => dismiss(id), SHOWN_MS)
    return () => clearTimeout(timer)
  }, [id])

  return (
    <div
      role="status"
      aria-live="polite"
      className="toast"
      {...languageOf(locale)}
      data-testid="desktop-toast"
    >
      <AppText>{message}</AppText>
    </div>
  )
}
