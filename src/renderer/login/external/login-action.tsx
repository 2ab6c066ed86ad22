import type { ComponentPropsWithoutRef, ReactNode } from 'react'
import './login-action.css'

interface LoginActionProps extends Omit<ComponentPropsWithoutRef<'button'>, 'children'> {
  label: ReactNode
  /** The way on, another one, or a way that looks like a link. */
  look?: 'primary' | 'secondary' | 'link'
}

/** A button of the pages that lead to an account. */
export const LoginAction = ({ label, look = 'primary', ...rest }: LoginActionProps) => (
  <button type="button" {...rest} className="login-action" data-look={look}>
    <span>{label}</span>
  </button>
)
