import type { Row } from '../http/rows.ts'
import { textAt } from '../lib/fields.ts'
import { badRequest, Refusal } from '../lib/refusal.ts'
import type { State } from '../state.ts'
import type { PhoneAccount } from './accounts.ts'
import { readOffer } from './offer.ts'
import type { Phone } from './phone.ts'

export const PHONE_PATH = '/phone/endorse'

export const DEED_PATH = '/phone/do'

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

type Deed = (phone: Phone, account: PhoneAccount, who: string, remark: string) => void

/** What the user can do on the phone, by the word behind its command. */
const DEEDS: ReadonlyMap<string, Deed> = new Map<string, Deed>([
  ['add', (phone, ...deed) => phone.addContact(...deed)],
  ['remove', (phone, account, who) => phone.removeContact(account, who)],
  ['block', (phone, account, who) => phone.block(account, who)],
  ['unblock', (phone, account, who) => phone.unblock(account, who)],
  ['mute', (phone, account, who) => phone.mute(account, who)],
  ['unmute', (phone, account, who) => phone.mute(account, who, false)],
  ['pin', (phone, account, who) => phone.pin(account, who)],
  ['unpin', (phone, account, who) => phone.pin(account, who, false)],
  ['read', (phone, account, who) => phone.read(account, who)],
])

/** What of the account itself can be changed in the same way. */
const OWN_NAMES: readonly string[] = ['nickname', 'username']

export const isDeed = (word = ''): boolean => DEEDS.has(word) || OWN_NAMES.includes(word)

function didOf({ accounts, names }: State, who: string): string {
  const did = names.get(who.replace(/^@/, '').toLowerCase())?.did ?? who
  if (accounts.has(did)) return did
  throw new Refusal(404, 'ERR_NOT_FOUND', `nobody is called ${who}`)
}

/** Does on the phone what its command says, with the account that it lets programs into. */
export const deedRow = (phone: Phone): Row => ({
  path: DEED_PATH,
  answer({ state, body }) {
    const [word, who, remark] = ['deed', 'who', 'remark'].map((field) => textAt(body, field))
    const deed = DEEDS.get(word)
    if (!isDeed(word)) throw badRequest('the phone cannot do that')
    const [account] = state.phones.values()
    if (!account) throw new Refusal(404, 'ERR_NOT_FOUND', 'it has no account yet')
    if (deed) deed(phone, account, didOf(state, who), remark)
    else phone.present(account, { [word]: `${who} ${remark}`.trim() })
    return {}
  },
})
