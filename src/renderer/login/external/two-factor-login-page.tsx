/*
 * Asks for a password and shows how its check stands. The prompt's status decides the words, the
 * warning, the button and whether the field can be used; only the typed text and its visibility
 * are kept here. Submitting hands the password to onSubmit, and the outcome comes back as a new
 * prompt.
 */
import { loginAsset } from '@quorl/ui-shared/assets'
import { AppTextInput } from '@quorl/ui-shared/components'
import { loginText } from '@quorl/ui-shared/i18n'
import { type FormEvent, useEffect, useId, useRef, useState } from 'react'
import type { PasswordPrompt } from '../../../bridge/login/index.ts'
import { IconButton, Picture, waitingText } from '../../product-ui/index.ts'
import { LoginLayout } from '../login-layout.tsx'
import { LoginNavigation } from '../login-navigation.tsx'
import type { LoginPageProps } from './authorization-layout.tsx'
import { LoginAction } from './login-action.tsx'
import './two-factor-login-page.css'

interface TwoFactorLoginPageProps extends LoginPageProps {
  prompt: PasswordPrompt
  onSubmit: (password: string) => void
  onReauthorize: () => void
}

/** Asks for the password that the account is kept under. What was typed stays for another try. */
export function TwoFactorLoginPage({
  prompt,
  onSubmit,
  onReauthorize,
  onBack,
  ...layout
}: TwoFactorLoginPageProps) {
  // Nothing here clears it after submitting. It lasts as long as the component, so the parent has
  // to mount a new one for an empty field.
  const [password, setPassword] = useState('')
  const [visible, setVisible] = useState(false)
  const field = useRef<HTMLInputElement>(null)
  const [titleId, formId, warningId] = [useId(), useId(), useId()]
  const { password: labels } = loginText(layout.locale)
  const { status } = prompt
  const isWindow = layout.titleBar !== undefined
  const isExpired = status === 'authorization-expired'
  const isSigning = status === 'awaiting-wallet-signature'
  // Covers the wallet's signature and the check itself. Either one disables field and button and
  // makes submit do nothing.
  const isWaiting = isSigning || status === 'verifying'
  const isWrong = status === 'wrong-password'

  // The first that applies wins, and a notice counts only with 'input'. If none applies the value
  // is falsy, so there is no alert and the field is not described by one.
  const warning =
    (isWrong && labels.wrong) ||
    (status === 'input' && prompt.notice && labels.signatureIncomplete) ||
    (status === 'failed' && labels.verifyFailed)

  // Runs at mounting and whenever waiting begins or ends. From 'verifying' to 'wrong-password',
  // isWaiting goes from true to false and the field gets the focus again. When the authorisation
  // has expired there is no field, hence the optional call.
  useEffect(() => {
    if (!isWaiting) field.current?.focus() // which it lost when it could not be used
  }, [isWaiting])

  // Without preventDefault the browser would send the form itself and load the page anew. The
  // password goes out as typed, untrimmed; an empty one is not sent.
  function submit(event: FormEvent): void {
    event.preventDefault()
    if (!isWaiting && password) onSubmit(password)
  }

  const ask = isWindow ? labels.description : labels.settingsDescription
  const say = isSigning ? labels.waitSignature : isWaiting ? labels.signingIn : labels.submit
  // The button stands outside the form, so the form's id ties it to submit. Once the authorisation
  // has expired the form is gone, and the button calls onReauthorize directly.
  const action = isExpired ? (
    <LoginAction label={labels.reauthorize} onClick={onReauthorize} />
  ) : (
    <LoginAction
      type="submit"
      form={formId}
      label={waitingText(say)}
      disabled={isWaiting || !password}
    />
  )

  // The action is handed to the layout as its footer, and in a window it is also placed in the
  // section itself.
  return (
    <LoginLayout {...layout} footer={action}>
      <section className="two-factor" aria-labelledby={titleId}>
        <Picture {...loginAsset('twoFactorArt')} />
        <h1 id={titleId}>{labels.title}</h1>
        <p aria-live="polite">
          {isExpired ? labels.expired : isSigning ? labels.signatureHint : ask}
        </p>
        {!isExpired && (
          <form id={formId} onSubmit={submit}>
            <div className="two-factor-field" data-warns={Boolean(warning)}>
              <AppTextInput
                ref={field}
                type={visible ? 'text' : 'password'}
                aria-label={labels.placeholder}
                aria-invalid={isWrong}
                aria-describedby={warning ? warningId : undefined}
                placeholder={labels.placeholder}
                autoComplete="off"
                spellCheck={false}
                disabled={isWaiting}
                value={password}
                onChangeText={setPassword}
              />
              <IconButton
                label={visible ? labels.hide : labels.show}
                icon={{
                  ...loginAsset(visible ? 'twoFactorEye' : 'twoFactorEyeOff'),
                  width: 18,
                  height: 18,
                }}
                onClick={() => setVisible(!visible)}
              />
            </div>
            {warning && (
              <p role="alert" id={warningId}>
                {warning}
              </p>
            )}
          </form>
        )}
        {isWindow && action}
      </section>
      {isWindow && <LoginNavigation backLabel={labels.back} onBack={onBack} />}
    </LoginLayout>
  )
}
