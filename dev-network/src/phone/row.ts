/*
 * Two rows let a command drive the phone over HTTP: one hands over a sign-in code, the other
 * carries out a deed named by a word. A deed's word is looked up in two tables and a list of
 * profile fields, which decide whether it needs an account in hand and whether its 'who' must be
 * somebody the network knows. Refusals are thrown, and what is answered is the account's DID.
 */
import { randomUUID } from 'node:crypto'
import type { Row } from '../http/rows.ts'
import { textAt } from '../lib/fields.ts'
import { badRequest, Refusal } from '../lib/refusal.ts'
import { accountInHand, newLogin } from '../logins/person.ts'
import { WALLET_ANSWERS, type WalletOwner } from '../logins/wallet.ts'
import { BROWSER_ANSWERS, type PhoneAccount, type State } from '../state.ts'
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
    // A truthy newAccount skips the account in hand; without one, a new account is made in either
    // case.
    const known = body.newAccount ? undefined : accountInHand(state)
    const account = known ?? phone.createAccount()
    // Sends the endorsement and returns at once; unlike pair, it does not wait for the device to
    // come in.
    phone.endorse(account, code)
    return { did: account.did }
  },
})

/**
 * Here 'who' is a DID that didOf has already found, whereas a LoginDeed gets the word as it was
 * typed.
 */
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

type LoginDeed = (tools: {
  readonly phone: Phone
  readonly wallet: WalletOwner
  readonly state: State
  readonly who: string
  readonly remark: string
}) => void

function heldAccount(state: State): PhoneAccount {
  const inHand = accountInHand(state)
  if (inHand) return inHand
  throw new Refusal(404, 'ERR_NOT_FOUND', 'the phone has no account yet')
}

/**
 * Returns the listed word itself, which narrows a plain string to T without a cast.
 */
function oneOf<T extends string>(words: readonly T[], word: string): T {
  const known = words.find((each) => each === word)
  if (known) return known
  throw badRequest(`say one of these: ${words.join(', ')}`)
}

/** What else the commands offer: accounts and devices, and what is answered to a login. */
const LOGIN_DEEDS: ReadonlyMap<string, LoginDeed> = new Map<string, LoginDeed>([
  [
    'create',
    ({ phone, wallet, state, who, remark: password }) => {
      // Comes first, so that an unknown kind is refused before any account is made.
      const kind = oneOf(['google', 'apple', 'wallet'], who)
      // The random part gives each 'create' a login of its own, while a wallet account takes the
      // wallet's one address.
      const login =
        kind === 'wallet' ? { address: wallet.address } : newLogin(kind, randomUUID().slice(0, 8))
      state.chosen = phone.createAccount(login, { password }).did
    },
  ],
  [
    'use',
    ({ state, who }) => {
      const did = didOf(state, who)
      // didOf accepts anybody the network knows; only accounts that this phone holds can be
      // chosen.
      if (!state.phones.has(did)) throw new Refusal(404, 'ERR_NOT_FOUND', 'not on this phone')
      state.chosen = did
    },
  ],
  [
    'unlink',
    ({ phone, state, who, remark }) => phone.unlink(heldAccount(state), `${who} ${remark}`.trim()),
  ],
  ['revoke', ({ phone, state }) => phone.revoke(heldAccount(state))],
  [
    'browser',
    ({ state, who }) => {
      state.browser = oneOf(BROWSER_ANSWERS, who)
    },
  ],
  [
    'wallet',
    ({ wallet, who }) => {
      const done = who.startsWith('wc:')
        ? wallet.pair(who)
        : wallet.setAnswer(oneOf(WALLET_ANSWERS, who))
      // The answer does not wait for the wallet, so a failure is caught and logged here; otherwise
      // it would be an unhandled rejection.
      done.catch((error) => console.error('[network] wallet_failed', String(error)))
    },
  ],
])

export const isDeed = (word = ''): boolean =>
  DEEDS.has(word) || LOGIN_DEEDS.has(word) || OWN_NAMES.includes(word)

function didOf({ accounts, names }: State, who: string): string {
  const did = names.get(who.replace(/^@/, '').toLowerCase())?.did ?? who
  if (accounts.has(did)) return did
  throw new Refusal(404, 'ERR_NOT_FOUND', `nobody is called ${who}`)
}

/** Does on the phone what its command says, with the account that it lets programs into. */
export const deedRow = (phone: Phone, wallet: WalletOwner): Row => ({
  path: DEED_PATH,
  answer({ state, body }) {
    const [word, who, remark] = ['deed', 'who', 'remark'].map((field) => textAt(body, field))
    const deed = DEEDS.get(word)
    // Has to precede the last branch below, which would otherwise write any unknown word into the
    // presentation as a field.
    if (!isDeed(word)) throw badRequest('the phone cannot do that')
    const loginDeed = LOGIN_DEEDS.get(word)
    // Login deeds go first because some, like 'create', must work before the phone has an account.
    // In the last branch who and remark are joined, so 'Anne' and 'Lee' make the nickname 'Anne
    // Lee'.
    if (loginDeed) loginDeed({ phone, wallet, state, who, remark })
    else if (deed) deed(phone, heldAccount(state), didOf(state, who), remark)
    else phone.present(heldAccount(state), { [word]: `${who} ${remark}`.trim() })
    // Looked up after the deed, so 'create' answers with the new account.
    return { did: accountInHand(state)?.did }
  },
})
