// Builds the program and runs it for a person, on a local network unless it has been given one.
import { once } from 'node:events'
import { existsSync, openSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { openLauncher, type RunOptions } from './desktop/launch.ts'
import {
  isRunning,
  NETWORK_DIR,
  networkNameIn,
  openLocalNetwork,
  PORTS,
  servicesFileIn,
} from './local-network/local-network.ts'
import { standIn } from './local-network/stand-in.ts'
import './build.ts'

const LOG = '.dev/program.log'
const PICTURE = '.dev/chat.png'

const launcher = await openLauncher()

async function run(options: RunOptions): Promise<number> {
  const program = launcher.launch('out', { ...options, args: process.argv.slice(2) })
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => program.kill())
  const [code] = await once(program, 'exit')
  return code ?? 1
}

async function runOnLocalNetwork(): Promise<number> {
  const dir = NETWORK_DIR
  const network = (await isRunning(dir)) ? undefined : await openLocalNetwork({ dir, ports: PORTS })
  const { DISPLAY } = launcher.env
  console.log(
    launcher.isVirtual
      ? `1. There is no display for Quorl, so it opens on a virtual one (${DISPLAY}).`
      : '1. Quorl opens on a network of its own. Press "Get started" to see the sign-in code.',
  )
  console.log('2. Run "npm run phone" in another terminal: it reads the code and signs you in.')
  console.log('3. Ada writes to you then, and answers. Ctrl+C here ends it all.')

  if (launcher.isVirtual && network) {
    void standIn(launcher, network).then((picture) => {
      writeFileSync(PICTURE, picture)
      console.log(`A stand-in has written back for you, and Ada has answered: see ${PICTURE}`)
    })
  }
  const log = openSync(LOG, network ? 'w' : 'a')
  const code = await run({
    stdio: ['ignore', log, log],
    env: {
      QUORL_SERVICES_FILE: launcher.readable(servicesFileIn(dir)),
      // A profile for this network alone: any other would tell its accounts that they don't exist.
      XDG_CONFIG_HOME: join(launcher.home, '.local/state/quorl', networkNameIn(dir).slice(-8)),
    },
  })
  if (code !== 0) console.error(readFileSync(LOG, 'utf8').trimEnd().split('\n').at(-1))
  await network?.close()
  return code
}

function start(): Promise<number> {
  const named = process.env.QUORL_SERVICES_FILE
  if (named) {
    const file = existsSync(named) ? launcher.readable(named) : named
    return run({ stdio: 'inherit', env: { QUORL_SERVICES_FILE: file } })
  }
  const config = launcher.env.XDG_CONFIG_HOME || join(launcher.home, '.config')
  const hasOwn = existsSync(join(config, 'Quorl Desktop/services.json'))
  return hasOwn ? run({ stdio: 'inherit' }) : runOnLocalNetwork()
}

process.exit(await start())
