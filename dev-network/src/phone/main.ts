// The phone that is signed in: reads the program's sign-in code and lets the program in, or does
// what the words behind the command say: "add charles My friend", "nickname Joe". With "wallet"
// alone, a wallet reads the code.
import { existsSync, readFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { parseArgs } from 'node:util'
import { DEED_PATH, isDeed, PHONE_PATH } from './row.ts'
import { type CodeMark, codeIn, codeOnScreen, programDisplays } from './screen.ts'

/**
 * Each look is followed by a second's wait, so a search in vain lasts at least a minute.
 */
const LOOKS = 60

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    services: { type: 'string', default: process.env.QUORL_SERVICES_FILE },
    display: { type: 'string' },
    new: { type: 'boolean', default: false },
    help: { type: 'boolean', short: 'h', default: false },
  },
})

const HELP = `npm run phone                          reads the sign-in code on the screen, and lets the program in
npm run phone -- code.png              reads it from a picture
npm run phone -- --new                 lets it into a new account

npm run phone -- add charles Charlie   adds a contact; also remove, block, mute, pin and read
npm run phone -- nickname Joe          changes the account itself; also username
npm run phone -- unlink                takes the newest device from the account; revoke ends it

dev-network/README.md has what it does for Google, Apple and wallets.`

if (values.help) {
  console.log(HELP)
  process.exit()
}

/** npm runs its scripts in the project's root, wherever the command was typed. */
const asTyped = (path: string): string => resolve(process.env.INIT_CWD ?? '', path)

/**
 * Takes the code from the argument itself if that begins like JSON, else from the picture it
 * names, and without an argument from the screen. `mark` tells the readers which kind of code is
 * wanted.
 */
async function findCode(given?: string, mark?: CodeMark): Promise<string> {
  if (given?.startsWith('{')) return given
  if (given !== undefined) {
    if (!existsSync(asTyped(given))) fail(`There is no file ${given}.`)
    return codeIn(readFileSync(asTyped(given)), mark) ?? fail(`${given} shows no sign-in code.`)
  }
  console.log('Looking for the code on the screen ...')
  for (let look = 0; look < LOOKS; look++) {
    // The displays are asked for anew in each round, so one that appears during the search can
    // still be found.
    for (const display of values.display ? [values.display] : programDisplays()) {
      const code = await codeOnScreen(display, mark)
      if (code) return code
    }
    await wait(1000)
  }
  return fail('None is to be seen. Show it, or give its picture: npm run phone -- code.png')
}

/**
 * `never` as its result lets it stand behind `??` and in `catch`, where a value is expected.
 */
function fail(sentence: string): never {
  console.error(sentence)
  process.exit(1)
}

const NO_NETWORK = 'The local network does not run. Start it with the program: npm start'

/**
 * A path from the option or the environment counts from where the command was typed, the default
 * from the project's root.
 */
const services = values.services ? asTyped(values.services) : '.dev/network/services.json'
if (!existsSync(services)) fail(NO_NETWORK)
const { nameBaseUrl } = JSON.parse(readFileSync(services, 'utf8'))
// In routed mode the network speaks TLS under an authority of its own, written beside the services
// file. It joins the default ones before the first `fetch`, which would otherwise refuse the
// certificate.
if (nameBaseUrl.startsWith('https:')) {
  const authority = readFileSync(join(dirname(services), 'authority.pem'), 'utf8')
  setDefaultCACertificates([...getCACertificates('default'), authority])
}
// Said now, not after a minute of looking, in which the connection would go stale unnoticed.
await fetch(nameBaseUrl, { headers: { connection: 'close' } }).catch(() => fail(NO_NETWORK))

/**
 * Tells two failures apart: no connection means no network, while an error status comes with the
 * phone's reason in `message`. Both end the process, so callers go on with a good answer alone.
 */
async function ask(path: string, body: object): Promise<Record<string, string>> {
  const request = fetch(nameBaseUrl + path, { method: 'POST', body: JSON.stringify(body) })
  const response = await request.catch(() => fail(NO_NETWORK))
  const answer = await response.json()
  return response.ok ? answer : fail(`The phone refused: ${answer.message}`)
}

/**
 * From "add charles My friend" come `add`, `charles` and the words `My` and `friend`, which are
 * joined again with a space below.
 */
const [deed, word = '', ...remark] = positionals
if (isDeed(deed)) {
  // `wallet` with no word behind it looks on the screen for a code marked `wc:`; otherwise the
  // word is sent as it was typed.
  const who = deed === 'wallet' && word === '' ? await findCode(undefined, 'wc:') : word
  const { did } = await ask(DEED_PATH, { deed, who, remark: remark.join(' ') })
  console.log(deed === 'create' ? `The phone has made ${did}.` : 'The phone has done so.')
} else {
  // A first word that is no deed is taken for the code or its picture; with no word at all,
  // `findCode` turns to the screen.
  const { did } = await ask(PHONE_PATH, { code: await findCode(deed), newAccount: values.new })
  console.log(`The phone has let the program into ${did}.`)
}
