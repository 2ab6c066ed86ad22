import type { Row } from '../http/rows.ts'
import { textAt } from '../lib/fields.ts'
import { readOffer } from './offer.ts'
import type { Phone } from './phone.ts'

export const PHONE_PATH = '/phone/endorse'

/** How the phone's command hands over the code that it has read; no part of the real services. */
export const phoneRow = (phone: Phone): Row => ({
  path: PHONE_PATH,
  answer({ state, body, now }) {
    const code = textAt(body, 'code')
    readOffer(code, now) // a code that is refused leaves no new account behind
    const [known] = body.newAccount ? [] : state.phones.values()
    const account = known ?? phone.createAccount()
    phone.endorse(account, code)
    return { did: account.did }
  },
})
