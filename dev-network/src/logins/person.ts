import type { PhoneAccount, State } from '../state.ts'
import { APPLE_AUDIENCE, type Claims, kindOf } from '../store/gates.ts'
import { APPLE, GOOGLE } from './providers.ts'

/** The account that the phone has in hand: the one chosen last, else its first. */
export function accountInHand({ phones, chosen = '' }: State): PhoneAccount | undefined {
  const [first] = phones.values()
  return phones.get(chosen) ?? first
}

/** Somebody's login with a provider, as it comes back to this program. */
export const newLogin = (kind: 'google' | 'apple', sub: string): Claims & { email: string } => ({
  sub,
  aud: kind === 'google' ? GOOGLE.client : APPLE_AUDIENCE,
  iss: (kind === 'google' ? GOOGLE : APPLE).issuer,
  email: `${sub}@example.org`,
})

/** As whom the browser is signed in there: the account in hand, or somebody who has none. */
export function claimsAt(kind: 'google' | 'apple', state: State): Claims {
  const login = accountInHand(state)?.login
  const isTheirs = login && 'iss' in login && kindOf(login) === kind
  return isTheirs ? login : newLogin(kind, 'nobody')
}
