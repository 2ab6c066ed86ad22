// Builds the program and runs it for a person, on a local network unless it has been given one.
import { once } from 'node:events'
import { existsSync, mkdirSync, openSync, rmSync, writeFileSync, writeSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { createInterface } from 'node:readline'
import { DISPLAY_FILE } from '../dev-network/src/phone/screen.ts'
import { maySandbox } from '../src/shell/engine/index.ts'
import { buildProgram } from './build/program.ts'
import { openLauncher } from './desktop/launch.ts'
import { loginsFor } from './desktop/scripted-browser.ts'
import {
  isRunning,
  loginsIn,
  NETWORK_DIR,
  networkNameIn,
  openOnUsualPorts,
  servicesFileIn,
} from './local-network/local-network.ts'
import { type Outcome, standIn } from './local-network/stand-in.ts'

const LOG = '.dev/program.log'
const PICTURE = '.dev/chat.png'
const BROWSER_DIR = '.dev/browser'
const WITHOUT_SANDBOX = '.dev/without-sandbox'

const NEWS: Record<Outcome, string> = {
  answered: 'A stand-in has written for you, and Ada has answered.',
  'not answered': 'A stand-in has written for you, but Ada does not answer.',
  'not greeted':
    'Ada has not written: she greets an account once. To begin anew, delete .dev first.',
  returned: 'The stand-in leaves your chats alone.',
}

// Unlike a signal's own way, `exit` closes the virtual desktop and removes its files.
let stop: () => void = () => process.exit(1)
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => stop())

mkdirSync('.dev', { recursive: true })
await buildProgram('out')
const launcher = await openLauncher()
const { DISPLAY = '' } = launcher.env
const where = launcher.isVirtual ? `on a virtual display (${DISPLAY})` : 'in its window'

/** Until the program ends. What it writes goes to the log; the person gets what concerns them. */
async function run(env: NodeJS.ProcessEnv, onReady: (isSignedIn: boolean) => void, folder = 'out') {
  const args = process.argv.slice(2)
  const program = launcher.launch(folder, { args, env, stdio: ['ignore', 'pipe', 'pipe'] })
  let isStopped = false
  stop = () => {
    isStopped = true
    program.kill()
  }

  const log = openSync(LOG, 'a')
  function hear(line: string): void {
    writeSync(log, `${line}\n`)
    if (/^\[desktop\] (cause:|startup_failed|window_load_failed)/.test(line)) console.error(line)
    if (line.startsWith('[desktop] second_instance_forwarded')) console.log('Quorl runs already.')
    if (line.startsWith('[desktop] runtime_ready')) {
      writeFileSync(DISPLAY_FILE, DISPLAY)
      process.on('exit', () => rmSync(DISPLAY_FILE, { force: true }))
      onReady(!line.includes('unauthenticated'))
    }
  }
  for (const output of [program.stdout, program.stderr]) {
    if (output) createInterface(output).on('line', hear)
  }
  // Not 'close': a browser that the program has opened may keep its output open.
  const [code] = await once(program, 'exit')
  if (code === 0 || isStopped) return 0
  console.error(`Quorl has failed: see ${LOG}`)
  return 1
}

function leadIntoChat(isSignedIn: boolean): void {
  if (isSignedIn) {
    console.log(`Quorl runs ${where}, signed in as before. Ctrl+C here ends it all.`)
  } else {
    const who = launcher.isVirtual ? 'A stand-in presses' : 'Press'
    console.log(`1. Quorl runs ${where}. ${who} "Get started" (开始使用) for the sign-in code.`)
    console.log('2. Run "npm run phone" in another terminal: it reads the code and signs you in.')
    console.log('3. Ada writes to you then, and answers. Ctrl+C here ends it all.')
  }
  if (!launcher.isVirtual) return
  void standIn(launcher, NETWORK_DIR, { isSignedIn }).then(({ outcome, picture }) => {
    writeFileSync(PICTURE, picture)
    console.log(`${NEWS[outcome]} The window is in ${PICTURE}.`)
  })
}

/** Most containers allow no sandbox, and `out` refuses to run without one. */
async function programForLocalNetwork(): Promise<string> {
  if (maySandbox()) return 'out'
  console.log(
    'This system allows no sandbox. On the local network alone, the page runs without one.',
  )
  await buildProgram(WITHOUT_SANDBOX, 'tools/local-network/without-sandbox.ts')
  return WITHOUT_SANDBOX
}

async function runOnLocalNetwork(): Promise<number> {
  const folder = await programForLocalNetwork()
  const dir = NETWORK_DIR
  const network = (await isRunning(dir)) ? undefined : await openOnUsualPorts(dir)
  if (network) rmSync(LOG, { force: true })
  const env = {
    QUORL_SERVICES_FILE: launcher.readable(servicesFileIn(dir)),
    // A profile for this network alone: any other would tell its accounts that they don't exist.
    // What else is set up for the person stays where it is, as how they write Chinese.
    QUORL_PROFILES: join(launcher.profiles, networkNameIn(dir).slice(-8)),
    ...loginsFor(launcher, folder, { ...loginsIn(dir), bin: BROWSER_DIR }),
  }
  const code = await run(env, leadIntoChat, folder)
  await network?.close()
  return code
}

async function start(): Promise<number> {
  const announce = (file: string) => () => console.log(`Quorl runs ${where}, with ${file}.`)
  const profile = launcher.isVirtual ? { QUORL_PROFILES: launcher.profiles } : {}
  const named = process.env.QUORL_SERVICES_FILE
  if (named) {
    // npm runs its scripts in the project's root, wherever the command was typed.
    const file = resolve(process.env.INIT_CWD ?? '', named)
    if (existsSync(file)) {
      return run({ ...profile, QUORL_SERVICES_FILE: launcher.readable(file) }, announce(file))
    }
    console.error(`QUORL_SERVICES_FILE names ${file}, which does not exist.`)
    return 1
  }
  const config = launcher.env.XDG_CONFIG_HOME || join(launcher.home, '.config')
  const own = join(config, 'Quorl Desktop/services.json')
  if (!existsSync(own)) return runOnLocalNetwork()
  return run({ ...profile, QUORL_SERVICES_FILE: own }, announce(own))
}

process.exit(await start())
