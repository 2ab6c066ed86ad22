// The phone that is signed in: reads the program's sign-in code and lets the program in.
import { existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { parseArgs } from 'node:util'
import { PHONE_PATH } from './row.ts'
import { codeIn, codeOnScreens } from './screen.ts'

const LOOKS = 60

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    services: {
      type: 'string',
      default: process.env.QUORL_SERVICES_FILE ?? '.dev/network/services.json',
    },
    new: { type: 'boolean', default: false },
  },
})

async function findCode(): Promise<string> {
  const [given] = positionals
  if (given?.startsWith('{')) return given
  if (given !== undefined)
    return codeIn(readFileSync(given)) ?? fail(`${given} shows no sign-in code.`)
  console.log('Looking for the sign-in code on the screen ...')
  for (let look = 0; look < LOOKS; look++) {
    const code = await codeOnScreens()
    if (code) return code
    await wait(1000)
  }
  return fail('There is none. Give its picture or its text: npm run phone -- code.png')
}

function fail(sentence: string): never {
  console.error(sentence)
  process.exit(1)
}

if (!existsSync(values.services)) fail('Start the service network first: npm run network')
const { nameBaseUrl } = JSON.parse(readFileSync(values.services, 'utf8'))
if (nameBaseUrl.startsWith('https:')) {
  const authority = readFileSync(join(dirname(values.services), 'authority.pem'), 'utf8')
  setDefaultCACertificates([...getCACertificates('default'), authority])
}
const body = JSON.stringify({ code: await findCode(), newAccount: values.new })
const response = await fetch(nameBaseUrl + PHONE_PATH, { method: 'POST', body })
const { did, message } = await response.json()
if (!response.ok) fail(`The phone refused: ${message}`)
console.log(`The phone has let the program into ${did}.`)
