/*
 * Draws one button for each login method besides the phone and passes the chosen channel to
 * onOtherLogin. A hint for Apple switches that button off and becomes its tooltip.
 */
import { loginAsset } from '@quorl/ui-shared/assets'
import { useId } from 'react'
import type { LoginChannel } from '../../bridge/login/index.ts'
import { Picture } from '../product-ui/index.ts'
import './pair-login-methods.css'

/**
 * The const assertion keeps each channel a literal, so that it fits LoginChannel instead of
 * widening to string.
 */
const METHODS = [
  { channel: 'google', name: 'Google', icon: 'loginGoogle' },
  { channel: 'apple', name: 'Apple', icon: 'loginApple' },
  { channel: 'wallet', name: 'WalletConnect', icon: 'loginWalletConnect' },
] as const

interface PairLoginMethodsProps {
  label: string
  /** Why nobody can sign in with Apple here. Without it, one can. */
  appleUnavailableHint?: string
  onOtherLogin: (channel: LoginChannel) => void
}

/** The ways to an account without a phone at hand. */
export function PairLoginMethods({
  label,
  appleUnavailableHint,
  onOtherLogin,
}: PairLoginMethodsProps) {
  // One id is enough, since Apple's is the one button that can have a hint.
  const hintId = useId()
  return (
    <div className="login-methods">
      <p>{label}</p>
      <div>
        {METHODS.map(({ channel, name, icon }) => {
          // With a hint, the button is marked by aria-disabled and gets no click handler. It isn't
          // disabled outright, so it can still take focus and have the hint read out.
          const hint = channel === 'apple' ? appleUnavailableHint : undefined
          return (
            <button
              key={channel}
              type="button"
              aria-disabled={hint !== undefined}
              aria-describedby={hint && hintId}
              onClick={hint ? undefined : () => onOtherLogin(channel)}
            >
              <Picture {...loginAsset(icon)} />
              <span>{name}</span>
              {hint && (
                <span role="tooltip" id={hintId}>
                  {hint}
                </span>
              )}
            </button>
          )
        })}
      </div>
    </div>
  )
}
